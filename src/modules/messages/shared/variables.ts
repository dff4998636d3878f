/** Variables of templates: "{{pedido.numero}}". */
const VARIABLE = /\{\{\s*([\p{L}\d_.]+)\s*\}\}/gu;

export type VariableValues = Record<string, string | undefined>;

/** The names in a text, each once, in their order. */
export const variablesIn = (text: string): string[] => [
  ...new Set(Array.from(text.matchAll(VARIABLE), ([, name]) => name)),
];

/** Whether a text says where to pay or to call. */
export const namesContact = (text = ""): boolean =>
  /\d(?:[ .()/-]{0,2}\d){7}|[\da-f]{8}-[\da-f]{4}-|@|www\.|https?:/i.test(text);

/** Customers' names. Whoever sells may write them, and would speak to the customer in the company's name. */
const NAMES = new Set(["cliente.nome", "person.name", "nome", "contato", "fantasia"]);

/** A name is no place for an account: it ends before the first word or sign that only a sentence has. Small firms' names begin with a number. */
const withoutContact = (name: string): string => {
  const [own = ""] = name.replace(/^[\d\s./-]+/, "").split(/[,;!?]|\S*(?:[\d@/:]|www\.)/i);
  return namesContact(name) ? own.replace(/[\s-]+$/, "") : name;
};

/** The text with its values. A variable that has none stays as it is, so that it is seen before it is sent. */
export const fillVariables = (text: string, values: VariableValues, write = (value: string) => value): string =>
  text.replace(VARIABLE, (token, name: string) => {
    const value = values[name];
    return value === undefined ? token : write(NAMES.has(name) ? withoutContact(value) : value);
  });
