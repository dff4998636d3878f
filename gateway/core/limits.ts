/** Lengths and bounds that the schema sets for texts and numbers. */
import { ScalarType, type DescField, type DescMessage } from "@bufbuild/protobuf";
import { limits } from "#schema/api/options_pb.js";
import { fieldCaptions } from "../../src/core/crud/fieldCaptions.ts";
import { invalid } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import { optionOf } from "./options.ts";

/** Longest text where the schema says nothing. */
const MAX_TEXT = 1_000_000;

/** What users call the fields that most registers have. */
const captions: Record<string, string> = { name: "Nome", number: "Número", code: "Código", description: "Descrição", type: "Tipo", ...fieldCaptions };

export const captionOf = (name: string): string => captions[name] ?? name;

/** Refuses values outside the limits; unless told otherwise, also those of the messages inside. */
export function checkLimits(desc: DescMessage, message: JsonObject, { path = "", deep = true } = {}): void {
  for (const field of desc.fields) {
    const value = message[field.jsonName];
    const name = path + field.jsonName;
    if (field.message) {
      if (!deep || !value || field.message.typeName.startsWith("google.")) continue;
      const items = field.fieldKind === "message" ? [value] : Object.values(value);
      for (const item of items) checkLimits(field.message, item as JsonObject, { path: `${name}.` });
    } else if (typeof value === "string" || typeof value === "number") {
      const fault = faultOf(field, value);
      if (fault) throw invalid(`O campo "${captions[field.jsonName] ?? name}" ${fault}.`, name);
    }
  }
}

function faultOf(field: DescField, value: string | number): string | undefined {
  const { minLength, maxLength, min, max } = optionOf(field, limits);
  if (field.scalar === ScalarType.STRING && typeof value === "string") {
    const length = value.trim().length;
    if (length < minLength) return length === 0 ? "precisa ser preenchido" : `deve ter pelo menos ${minLength} caracteres`;
    const most = maxLength || MAX_TEXT;
    if (value.length > most) return `passa do limite de ${most} caracteres`;
  }
  if (min !== undefined && Number(value) < min) return `deve ser no mínimo ${min}`;
  if (max !== undefined && Number(value) > max) return `deve ser no máximo ${max}`;
  return undefined;
}
