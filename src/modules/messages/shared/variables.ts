/** Variables of templates: "{{pedido.numero}}". */
const VARIABLE = /\{\{\s*([\p{L}\d_.]+)\s*\}\}/gu;

export type VariableValues = Record<string, string | undefined>;

/** The names in a text, each once, in their order. */
export const variablesIn = (text: string): string[] => [
  ...new Set(Array.from(text.matchAll(VARIABLE), ([, name]) => name)),
];

/** The text with its values. A variable that has none stays as it is, so that it is seen before it is sent. */
export const fillVariables = (text: string, values: VariableValues, write = (value: string) => value): string =>
  text.replace(VARIABLE, (token, name: string) => (values[name] === undefined ? token : write(values[name])));
