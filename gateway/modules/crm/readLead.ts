/** Reads leads from the formats of several providers. Values stay texts. */
import type { JsonObject } from "../../core/protoJson.ts";
import type { Lead } from "./shared/leads.ts";

export interface PostedLead extends Lead {
  /** The provider's id of the lead, the same in repeated posts. A mere "id" is not used, as it may be that of the form. */
  id: string;
  campaign: string;
  message: string;
}

const MOST = 1000;
/** Whether a number is exact: longer ids lose digits in JSON, so that two leads could get the same. */
const isWhole = (value: unknown) => typeof value === "number" && Math.abs(value) <= Number.MAX_SAFE_INTEGER;
const textOf = (value: unknown): string =>
  typeof value === "string" || isWhole(value)
    ? String(value).trim().slice(0, MOST)
    : Array.isArray(value)
      ? textOf(value[0])
      : "";
const plain = (name: string) =>
  name
    .normalize("NFD")
    .replace(/[^a-z]/gi, "")
    .toLowerCase();

/** Names of the fields, as providers write them; "full_name" and "Nome completo" mean the same. */
const names: Record<keyof Omit<PostedLead, "notes" | "people">, string[]> = {
  id: ["leadid", "leadgenid", "eventid"],
  name: ["name", "fullname", "nome", "nomecompleto", "firstname", "contactname"],
  companyName: ["company", "companyname", "empresa", "razaosocial", "nomeempresa"],
  document: ["cpf", "cnpj", "cpfcnpj", "document", "documento"],
  email: ["email", "useremail", "emailaddress", "workemail"],
  phone: ["phone", "phonenumber", "telefone", "celular", "whatsapp", "userphone"],
  campaign: ["campaign", "campaignname", "campanha", "adname", "formname", "utmcampaign"],
  message: ["message", "mensagem", "comments", "observacao", "texto"],
};

/** Flattens nested objects and lists of name and value into one map. */
function flat(value: unknown, into: Map<string, string>, level = 0): void {
  if (level > 10 || typeof value !== "object" || value === null || into.size > 200) return;
  if (Array.isArray(value)) return value.slice(0, 100).forEach((entry) => flat(entry, into, level + 1));
  const entry = value as JsonObject;
  const label = textOf(
    entry.column_id ??
      entry.column_name ??
      entry.field ??
      entry.question ??
      (entry.values || entry.value !== undefined ? entry.name : undefined),
  );
  const answer = textOf(entry.string_value ?? entry.values ?? entry.value ?? entry.answer);
  const add = (name: string, text: string) => {
    if (!into.has(plain(name))) into.set(plain(name), text);
  };
  if (label && answer) return add(label, answer);
  for (const [name, inner] of Object.entries(entry)) {
    const text = textOf(inner);
    if (text && !Array.isArray(inner)) add(name, text);
    else flat(inner, into, level + 1);
  }
}

export function readLead(body: JsonObject): PostedLead {
  const values = new Map<string, string>();
  flat(body, values);
  const lead = Object.fromEntries(
    Object.entries(names).map(([member, keys]) => [member, keys.map((key) => values.get(key)).find(Boolean) ?? ""]),
  ) as unknown as PostedLead;
  const last = values.get("lastname") ?? values.get("sobrenome");
  return last && !lead.name.includes(last) ? { ...lead, name: `${lead.name} ${last}`.trim() } : lead;
}
