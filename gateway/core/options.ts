/** What the schema says about a field, a message or a method. Remembered, because an option is read from its bytes each time. */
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

/** What an option says where the schema does not name it. */
const silent = new Map<DescExtension, unknown>();

/** `getOption` works out for each call how the option is read. With thousands of fields and paths that is a tenth of the start. */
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
