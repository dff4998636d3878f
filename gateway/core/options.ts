/** Reads the schema's options of fields, messages and methods, with a cache, because decoding them is slow. */
import {
  fromBinary,
  getOption,
  type DescExtension,
  type DescField,
  type DescMessage,
  type DescMethod,
} from "@bufbuild/protobuf";
import type { GenExtension } from "@bufbuild/protobuf/codegenv2";
import { BinaryReader } from "@bufbuild/protobuf/wire";
import type { FieldOptions, MessageOptions, MethodOptions } from "@bufbuild/protobuf/wkt";

type Desc = DescField | DescMessage | DescMethod;

const memory = new Map<DescExtension, WeakMap<Desc, unknown>>();

/** Cache of the default value of each option. */
const silent = new Map<DescExtension, unknown>();

/** Faster than `getOption`, which takes a tenth of the start for thousands of fields and paths. */
function read(desc: Desc, option: DescExtension): unknown {
  const [written, ...more] = desc.proto.options?.$unknown?.filter(({ no }) => no === option.number) ?? [];
  if (written)
    return option.message && !more.length
      ? fromBinary(option.message, new BinaryReader(written.data).bytes())
      : getOption(desc, option);
  if (!silent.has(option)) silent.set(option, getOption(desc, option));
  return silent.get(option);
}

export function optionOf<Value>(desc: DescField, option: GenExtension<FieldOptions, Value>): Value;
export function optionOf<Value>(desc: DescMessage, option: GenExtension<MessageOptions, Value>): Value;
export function optionOf<Value>(desc: DescMethod, option: GenExtension<MethodOptions, Value>): Value;
export function optionOf(desc: Desc, option: DescExtension): unknown {
  const known = memory.get(option) ?? memory.set(option, new WeakMap()).get(option)!;
  if (!known.has(desc)) known.set(desc, read(desc, option));
  return known.get(desc);
}
