/** Who may read the company's customers may also take them along: whoever looks after its users hears of it by mail. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { companyName } from "../../src/core/config/companyName.ts";
import { countText } from "../../src/core/format/numbers.ts";
import { onlyNumber } from "../../src/core/format/text.ts";
import { isWithinPace } from "./access/attempts.ts";
import { Context } from "./context.ts";
import { members } from "./notifications.ts";
import { sendMail } from "./outbox.ts";
import { newId } from "./records.ts";
import { whileRunning } from "./starting.ts";

const KEEPER = "sistema.usuario.altera";
/** What lists and fields show at a time. */
export const MOST_OF_PAGE = 150;
/** Smaller files are everyday work. */
export const MANY = 200;

const kinds = {
  people: (count: number) => `o cadastro de ${countText(count, "pessoa", "pessoas")}`,
  sales: (count: number) => `${countText(count, "documento", "documentos")} de venda e os seus clientes`,
  notes: (count: number) => `${countText(count, "nota", "notas")} e os seus clientes`,
};

/** Files of so many days count together, since a register also leaves in small ones. */
const DAYS = 7;
/** What users have taken along lately and nobody was told yet, with its moment. Who takes the same file each day has it once. */
const lately = whileRunning(new Map<string, Map<string, number>>());

/** What somebody has taken along by one call. */
export interface TakenAlong {
  kind: keyof typeof kinds;
  ids: string[];
}
/** Files are also written in read-only threads, of which each would count by itself: the gateway does it (`readers.ts`). */
export const uncounted: TakenAlong[] = [];

export const tellTakenAlong = (context: Context, kind: keyof typeof kinds, records: readonly { id?: string }[]): void =>
  countTaken(context, { kind, ids: records.map(({ id = newId() }) => id) });

export function countTaken(context: Context, taken: TakenAlong): void {
  const { orgId, caller, store } = context;
  const { kind, ids } = taken;
  if (!caller.user || context.can(KEEPER)) return;
  if (store.readOnly) return void uncounted.push(taken);
  const name = `${kind} ${orgId} ${caller.user.id}`;
  const since = Date.now() - DAYS * 86_400_000;
  const all = new Map([...(lately.get(name) ?? [])].filter(([, at]) => at > since));
  for (const id of ids) all.set(id, Date.now());
  lately.set(name, all);
  if (all.size < MANY || !isWithinPace(`taken along ${name}`, 5, { minutes: 60 })) return;
  lately.delete(name);
  const files = all.size > ids.length ? "em poucos dias arquivos" : "um arquivo";
  const company = companyName(context.orgs.get(orgId));
  tellKeepers(
    context,
    `${caller.user.name} baixou dados de ${company}`,
    `baixou ${files} com ${kinds[kind](all.size)}`,
  );
}

/** Compares e-mail addresses, or telephones with and without the country's code. */
const isSame = (one = "", other = ""): boolean =>
  other.includes("@")
    ? one.toLowerCase() === other.toLowerCase()
    : onlyNumber(other).length > 9 && onlyNumber(one).slice(-10) === onlyNumber(other).slice(-10);

export function isAccountants(context: Context, address = ""): boolean {
  const { email, telefone } = context.records(ConfigSchema).find(context.orgId)?.dfe?.contador ?? {};
  return [email, telefone].some((one) => isSame(one, address));
}

/** To which addresses somebody has sent what is the company's: whoever looks after its users was asked once. */
const TOLD = "gateway.ToldOutside";

/** Files that go to an address of nobody who works here, nor the accountant's, now or by themselves from now on. */
export function tellSentOutside(context: Context, file: string, address: string, done = "agendou"): void {
  const { caller, store, orgId } = context;
  const isOurs =
    isAccountants(context, address) ||
    members(context).some(({ email, phone }) => [email, phone].some((one) => isSame(one, address)));
  if (!caller.user || isOurs || context.can(KEEPER)) return;
  const id = `${caller.user.id} ${address.toLowerCase()}`;
  if (store.get(TOLD, orgId, id)) return;
  // A thread that reads leaves no mark: the next file is told of as well.
  if (!store.readOnly) store.put(TOLD, orgId, { id, data: {} });
  tellKeepers(
    context,
    `${caller.user.name} ${done} um arquivo para fora da empresa`,
    `${done} "${file}" para ${address}, que não é de ninguém da equipe`,
  );
}

function tellKeepers(context: Context, subject: string, done: string): void {
  const { store, orgId, user } = context;
  const text = `${user.name} ${done}. Se você não sabe para quê, pergunte, e confira o grupo de usuários.`;
  const keepers = members(context).filter((user) => new Context(store, { user, orgId }).can(KEEPER));
  const mails = keepers.flatMap(({ email }) => (email ? [{ to: email, subject, text }] : []));
  if (mails.length) sendMail(context, ...mails);
}
