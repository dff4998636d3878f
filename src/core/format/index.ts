import * as dates from "./dates";
import * as files from "./files";
import * as lists from "./lists";
import * as numbers from "./numbers";
import * as text from "./text";

export * from "./dates";
export * from "./files";
export { converteUnidade, formataDinheiro, formataNumero, getCurrencySymbol, toNumber } from "./numbers";
export * from "./options";
export * from "./text";
export { parseCsvText } from "./csv";

/** The formatting functions by family, as templates and services reach them. */
export const $utils = {
  String: text,
  Datetime: { ...dates, strToDate: dates.toDate },
  Number: numbers,
  Array: lists,
  File: files,
};
