// What is generated for a row of HeaderVariables.def, by its mode:
//   Std       everything
//   OwnSet    everything but the setter, which does more than store
//   Own       neither setter nor replay of its undo record
//   OwnGet    as Own, and no getter either: it looks further than the stored value
//   ReadOnly  changed by the library alone: no setter, no notices, no undo
// Each macro below gives its text for the modes it names and nothing for the others.
#pragma once

#define KV_IF_SETTABLE(Mode, ...) KV_IF_SETTABLE_##Mode(__VA_ARGS__)
#define KV_IF_SETTABLE_Std(...) __VA_ARGS__
#define KV_IF_SETTABLE_OwnSet(...) __VA_ARGS__
#define KV_IF_SETTABLE_Own(...) __VA_ARGS__
#define KV_IF_SETTABLE_OwnGet(...) __VA_ARGS__
#define KV_IF_SETTABLE_ReadOnly(...)

#define KV_IF_REPLAYED(Mode, ...) KV_IF_REPLAYED_##Mode(__VA_ARGS__)
#define KV_IF_REPLAYED_Std(...) __VA_ARGS__
#define KV_IF_REPLAYED_OwnSet(...) __VA_ARGS__
#define KV_IF_REPLAYED_Own(...)
#define KV_IF_REPLAYED_OwnGet(...)
#define KV_IF_REPLAYED_ReadOnly(...)

#define KV_IF_STD(Mode, ...) KV_IF_STD_##Mode(__VA_ARGS__)
#define KV_IF_STD_Std(...) __VA_ARGS__
#define KV_IF_STD_OwnSet(...)
#define KV_IF_STD_Own(...)
#define KV_IF_STD_OwnGet(...)
#define KV_IF_STD_ReadOnly(...)

#define KV_IF_PLAIN_GETTER(Mode, ...) KV_IF_PLAIN_GETTER_##Mode(__VA_ARGS__)
#define KV_IF_PLAIN_GETTER_Std(...) __VA_ARGS__
#define KV_IF_PLAIN_GETTER_OwnSet(...) __VA_ARGS__
#define KV_IF_PLAIN_GETTER_Own(...) __VA_ARGS__
#define KV_IF_PLAIN_GETTER_OwnGet(...)
#define KV_IF_PLAIN_GETTER_ReadOnly(...) __VA_ARGS__
