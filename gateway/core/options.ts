/** What the schema says about a field. Remembered, because an option is read from its bytes each time. */
import { getOption, type DescExtension, type DescField } from "@bufbuild/protobuf";
import type { GenExtension } from "@bufbuild/protobuf/codegenv2";
import type { FieldOptions } from "@bufbuild/protobuf/wkt";

const memory = new Map<DescExtension, WeakMap<DescField, unknown>>();

export function optionOf<Value>(field: DescField, option: GenExtension<FieldOptions, Value>): Value {
  const known = memory.get(option) ?? memory.set(option, new WeakMap()).get(option)!;
  if (!known.has(field)) known.set(field, getOption(field, option));
  return known.get(field) as Value;
}
