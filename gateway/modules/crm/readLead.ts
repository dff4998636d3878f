/** What providers post, in their several forms, as one lead. Texts stay texts. */
import type { JsonObject } from "../../core/protoJson.ts";
import type { Lead } from "./shared/leads.ts";

export interface PostedLead extends Lead {
  /** As the provider knows it; a repeated post has the same. A mere "id" may be that of the form, and says nothing. */
  id: string;
  campaign: string;
  message: string;
}

const MOST = 1000;
/** Of a longer number the last digits are lost: two leads would have one id. */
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

/** "full_name" and "Nome completo" say the same. */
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

/** Providers put answers into lists of names and values. */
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
