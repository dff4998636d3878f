import type { CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import type { FieldTypeJson } from "#schema/metadata/metadata_pb.js";
import { formatDatetime, toDate, toDayText } from "./dates.ts";
import { readNumber } from "./numbers.ts";
import { fold, plainName } from "./text.ts";

/** Values of a record by the keys of the company's own fields; every kind of value travels as text. */
export type CustomValues = Record<string, string>;

export const customFieldTypes = [
  { value: "STRING", label: "Texto" },
  { value: "INT", label: "Número inteiro" },
  { value: "FLOAT", label: "Número com decimais" },
  { value: "DATE", label: "Data" },
  { value: "BOOLEAN", label: "Sim ou não" },
  { value: "SELECT", label: "Uma opção da lista" },
  { value: "MULTI_SELECT", label: "Várias opções da lista" },
] as const satisfies { value: FieldTypeJson; label: string }[];

export const hasOptions = ({ type }: CustomFieldJson): boolean => type === "SELECT" || type === "MULTI_SELECT";

/** Separates the chosen options in a stored value. No option contains it. */
export const OPTION_SEPARATOR = ";";

export const splitOptions = (value = ""): string[] => value.split(OPTION_SEPARATOR).filter(Boolean);

/** "Como nos conheceu?" becomes "como_nos_conheceu". */
export const keyFromLabel = (label: string): string =>
  fold(label)
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "");

/** The values of a new record: what it brings, and the defaults of the fields that it lacks. */
export function withDefaults(fields: readonly CustomFieldJson[], values: CustomValues = {}): CustomValues {
  const defaults = fields.filter(({ key, defaultValue }) => key && defaultValue && !(key in values));
  return { ...values, ...Object.fromEntries(defaults.map(({ key, defaultValue }) => [key, defaultValue])) };
}

/** A value as people read it. */
export function showValue({ type }: CustomFieldJson, value = ""): string {
  if (value === "") return "";
  switch (type) {
    case "DATE":
      return formatDatetime(value, "DD/MM/YYYY") || value;
    case "BOOLEAN":
      return value === "true" ? "Sim" : "Não";
    case "INT":
    case "FLOAT":
      return Number.isNaN(Number(value)) ? value : Number(value).toLocaleString("pt-BR", { maximumFractionDigits: 10 });
    case "MULTI_SELECT":
      return splitOptions(value).join(", ");
    default:
      return value;
  }
}

/** The value behind a text as people write it; nothing when it is none of the field's kind. */
export function readValue({ type, options = [] }: CustomFieldJson, text: string): string | undefined {
  const written = text.trim();
  if (written === "") return "";
  // The very words first: "A-" is no "A".
  const exactOption = (choice: string) =>
    options.find((option) => option.toLowerCase() === choice.trim().toLowerCase());
  const optionOf = (choice: string) =>
    exactOption(choice) ?? options.find((option) => plainName(option) === plainName(choice));
  switch (type) {
    case "DATE":
      return toDayText(toDate(written)) || undefined;
    case "BOOLEAN":
      return /^(sim|s|x|1|true|verdadeiro)$/i.test(written)
        ? "true"
        : /^(n[aã]o|n|0|false|falso)$/i.test(written)
          ? "false"
          : undefined;
    case "INT":
    case "FLOAT": {
      const number = readNumber(written);
      return number === null || (type === "INT" && !Number.isInteger(number)) ? undefined : String(number);
    }
    case "SELECT":
      return optionOf(written);
    case "MULTI_SELECT": {
      const choicesBy = (separator: RegExp, find: typeof optionOf) =>
        written
          .split(separator)
          .filter((choice) => choice.trim())
          .map(find);
      // An option may have a comma of its own, such as "1,5 m"; but "A,B" is not "AB".
      const separators = [/;/, /;|, /, /[;,]/];
      const found = [
        ...separators.map((separator) => choicesBy(separator, exactOption)),
        ...separators.toReversed().map((separator) => choicesBy(separator, optionOf)),
      ].find((choices) => !choices.includes(undefined));
      return found?.join(OPTION_SEPARATOR);
    }
    default:
      return written;
  }
}
