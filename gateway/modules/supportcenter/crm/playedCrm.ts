/** Simulates the external CRM. The page "/crm-externo" shows what it has received. */
import type {
  CrmCapabilitiesJson,
  CrmContactJson,
  GetCrmCatalogResponseJson,
} from "#schema/supportcenter/crm/crm_pb.js";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import type { Context } from "../../../core/context.ts";
import { defineCounterpart } from "../../../core/counterparts.ts";
import { fold } from "../../../core/filter.ts";
import { members } from "../../../core/notifications.ts";
import { definePage, demoPage, escapeHtml } from "../../../core/pages.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { newId } from "../../../core/records.ts";

export type Kind = "contact" | "activity" | "task" | "deal";

/**
 * All values in `data` are text, amounts included. `at` comes from toISOString, so comparing two
 * of them as text also orders them by time, which the page relies on.
 */
interface PlayedRecord {
  id: string;
  kind: Kind;
  at: string;
  data: Record<string, string>;
}

/**
 * Records of all companies and all four kinds share this key in the store; the orgId given next to
 * it keeps companies apart. The page reads with the same key, so both must change together.
 */
const KIND = "supportcenter.PlayedCrm";

/**
 * Without `kind` it returns every record of the company. The cast checks nothing: the shape holds
 * because keepPlayed writes it.
 */
export const playedRecords = ({ store, orgId }: Context, kind?: Kind): PlayedRecord[] =>
  store
    .list(KIND, orgId)
    .map(({ data }) => data as unknown as PlayedRecord)
    .filter((record) => !kind || record.kind === kind);

/**
 * Passing the id of an existing record is how decide updates it. The new record is built from
 * `data` alone, without merging older fields, and gets a fresh `at`, so an updated record moves to
 * the top of the page. Without an id, one such as "deal-" plus the last eight characters of a new
 * id is made.
 */
export function keepPlayed(
  { store, orgId }: Context,
  kind: Kind,
  data: Record<string, string>,
  id = `${kind}-${newId().slice(-8)}`,
): PlayedRecord {
  const record: PlayedRecord = { id, kind, at: new Date().toISOString(), data };
  store.put(KIND, orgId, { id: record.id, data: record as unknown as JsonObject });
  return record;
}

const contactFrom = ({ id, data }: PlayedRecord): CrmContactJson => ({
  id,
  name: data.name,
  email: data.email,
  phone: data.phone,
});

export interface Asked {
  /** "find" and "catalog" are queries, and change nothing. */
  what: Kind | "find" | "catalog";
  data: Record<string, string>;
}

/**
 * Which fields are set depends on `what`: "find" fills `found` and `deals`, "catalog" fills
 * `catalog`, and everything that writes gives back only `id`.
 */
interface Answered {
  id?: string;
  found?: CrmContactJson[];
  deals?: { id: string; title: string; amount: string; pipelineId: string; stageId: string }[];
  catalog?: GetCrmCatalogResponseJson;
}

const all: CrmCapabilitiesJson = { deals: true, tasks: true, pipelines: true };
/** What each provider supports; providers that are not listed support everything. */
const limited: Record<string, CrmCapabilitiesJson> = { rdstation: {}, apollo: {}, webhook: { tasks: true } };
/**
 * Starts with everything off and then lays the provider's entry over it, so a short entry is
 * enough: "webhook" ends with only tasks on, "rdstation" with nothing, and an empty or unlisted
 * provider with all three.
 */
export const capabilitiesOf = (provider = ""): CrmCapabilitiesJson => ({
  deals: false,
  tasks: false,
  pipelines: false,
  ...(limited[provider] ?? all),
});

/**
 * Numbers start at 1 again for each pipeline: "Proposta" and "Em acompanhamento" are both
 * "etapa-2". A stage id therefore means something only together with its pipeline id.
 */
const stages = (...names: string[]) => names.map((name, index) => ({ id: `etapa-${index + 1}`, name }));
/**
 * Stored deals and the sample data name these ids as plain text. Putting a new stage in the middle
 * would shift the later numbers and move existing deals to another stage.
 */
const pipelines = [
  {
    id: "funil-vendas",
    name: "Vendas",
    stages: stages("Qualificação", "Proposta", "Negociação"),
    fields: [
      { key: "origem", label: "Origem", type: "select", options: ["Atendimento", "Indicação", "Anúncio"] },
      { key: "entrega", label: "Entrega desejada", type: "date", options: [] },
    ],
  },
  { id: "funil-pos-venda", name: "Pós-venda", stages: stages("Aberto", "Em acompanhamento"), fields: [] },
];

/**
 * One matching criterion is enough. Criteria left empty match nothing, so a search without any
 * returns an empty list and not all contacts.
 */
function find(
  context: Context,
  { email = "", phone = "", name = "", id = "", text = "" }: Record<string, string>,
): PlayedRecord[] {
  const part = fold(text.trim());
  // Without the check for an empty `a`, a search without e-mail would match every contact that has
  // none.
  const same = (a = "", b = "") => Boolean(a) && fold(a) === fold(b);
  // Only the last eight digits count, so a number matches with or without country and area code:
  // "+55 11 98765-4321" and "98765-4321" both end in 87654321. Fewer than eight digits match
  // nothing.
  const end = onlyNumber(phone).slice(-8);
  return playedRecords(context, "contact").filter(
    ({ id: own, data }) =>
      same(id, own) ||
      same(email, data.email) ||
      (end.length === 8 && onlyNumber(data.phone).endsWith(end)) ||
      same(name, data.name) ||
      (part !== "" && [data.name, data.email, data.phone].some((value) => fold(value ?? "").includes(part))),
  );
}

/** The common key of all queries, which are answered anew each time. */
export const READ = "leitura";

function decide({ what, data }: Asked, context: Context): Answered | { refused: "400" | "404" } {
  if (what === "find") {
    const found = find(context, data);
    // Deals are given only when exactly one contact matches; with two or more it would be unclear
    // whose they are.
    const deals =
      found.length === 1 ? playedRecords(context, "deal").filter((deal) => deal.data.contactId === found[0]!.id) : [];
    return {
      found: found.map(contactFrom),
      deals: deals.map(({ id, data: deal }) => ({
        id,
        title: deal.title ?? "",
        amount: deal.amount ?? "0",
        pipelineId: deal.pipelineId ?? "",
        stageId: deal.stageId ?? "",
      })),
    };
  }
  if (what === "catalog") {
    const team = members(context)
      .slice(0, 3)
      .map(({ id = "", name = "", email = "" }) => ({ id: `crm-${id}`, name, email }));
    return {
      catalog: {
        pipelines,
        users: [...team, { id: "crm-marina", name: "Marina Duarte", email: "marina@crm.example" }],
      },
    };
  }
  if (what === "contact") {
    // Empty text counts as missing here, so a contact needs at least one value that is not empty.
    if (!data.name && !data.email && !data.phone) return { refused: "400" };
    // `id` and `isOther` steer the request and are not stored. The id takes no part in the search
    // below either.
    const { id: _, isOther, ...given } = data;
    // The search goes without the name, so that two customers who are both called "Ana Souza" do
    // not become one contact.
    const { name: _2, ...addresses } = given;
    // `isOther` creates a new contact although the telephone is known: two people may share one.
    const [known] = isOther ? [] : find(context, addresses);
    // A contact that is already known only gives back its id; its stored data stays as it was.
    return { id: (known ?? keepPlayed(context, "contact", given)).id };
  }
  // From here on `what` is an activity, a task or a deal. Each may name a deal, which must be
  // stored already; an empty `dealId` passes.
  if (data.dealId && !playedRecords(context, "deal").some(({ id }) => id === data.dealId)) return { refused: "404" };
  // What comes again under its reference is brought up to date.
  const known = playedRecords(context, what).find((one) => data.reference && one.data.reference === data.reference);
  // When nothing is known under the reference, the id is undefined and keepPlayed makes a new one.
  // Entries without a reference never match, so each of them becomes a record of its own.
  return { id: keepPlayed(context, what, data, known?.id).id };
}

export const outsideCrm = defineCounterpart({
  name: "crm",
  title: "CRM externo",
  refusals: { "400": "O CRM recusou os dados enviados.", "404": "O negócio não existe mais no CRM." },
  timeoutSeconds: 5,
  decide,
  // Writes get the earlier answer back without running decide, so no second record appears.
  // Queries run again, because the contacts may have changed since.
  decideAgain: (asked: Asked, before: Answered, context) =>
    asked.what === "find" || asked.what === "catalog" ? decide(asked, context) : before,
});

const titles: Record<Kind, string> = { contact: "Contatos", activity: "Atividades", task: "Tarefas", deal: "Negócios" };
/**
 * A key without a caption is shown under its own name, so a new field appears on the page even
 * before it is listed here.
 */
const captions: Record<string, string> = {
  name: "Nome",
  email: "E-mail",
  phone: "Telefone",
  title: "Título",
  text: "Texto",
  result: "Resultado",
  due: "Prazo",
  amount: "Valor",
  owner: "Responsável",
  case: "Atendimento",
  contactId: "Contato",
  dealId: "Negócio",
  pipelineId: "Funil",
  stageId: "Etapa",
  close: "Fechamento",
};

/**
 * Keys and values come from requests and are escaped before they enter the HTML. Empty values and
 * the technical `reference` are left out.
 */
const card = ({
  kind,
  at,
  data,
}: PlayedRecord) => `<article><small>${titles[kind]} · ${escapeHtml(new Date(at).toLocaleString("pt-BR", { timeZone: "America/Sao_Paulo" }))}</small>
  <dl>${Object.entries(data)
    .filter(([key, value]) => value && key !== "reference")
    .map(([key, value]) => `<dt>${escapeHtml(captions[key] ?? key)}</dt><dd>${escapeHtml(value)}</dd>`)
    .join("")}</dl></article>`;

definePage("/crm-externo", (store, { headers }) => {
  // Show customers' data only on this machine.
  const isHere = !(headers.forwarded || headers["x-forwarded-for"] || headers.via);
  // With one of these headers the list stays empty: the page still opens, but reads as if nothing
  // had arrived.
  const companies = isHere ? (store.live(OrgSchema.typeName, "") as OrgJson[]) : [];
  const parts = companies.flatMap(({ id = "", name = "" }) => {
    const records = store
      .list(KIND, id)
      .map(({ data }) => data as unknown as PlayedRecord)
      .sort((a, b) => b.at.localeCompare(a.at));
    // Shows the newest 100 records of each company; a company without records gets no heading.
    return records.length ? [`<h2>${escapeHtml(name)}</h2>${records.slice(0, 100).map(card).join("")}`] : [];
  });
  return demoPage({
    title: "CRM externo",
    intro:
      "Este servidor faz o papel do CRM em que a empresa guarda os clientes. Aqui está o que chegou a ele, o mais novo primeiro. Em /servicos-externos ele fica lento, mudo ou fora do ar.",
    body: parts.join("") || "<p>Nada chegou ainda.</p>",
    style: `h2 { margin-top: 24px; font-size: 16px; } article { margin-top: 12px; padding: 12px 16px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
      small, dt { color: var(--muted); } dl { display: grid; grid-template-columns: 110px 1fr; gap: 2px 12px; margin: 8px 0 0; } dd { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; }`,
  });
});
