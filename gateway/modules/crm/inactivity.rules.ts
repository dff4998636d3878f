/** Finds customers who have stopped buying, each morning; each is reported once until he buys again. */
import {
  InactivityNoticeSchema,
  InactivityRuleSchema,
  InactivityRuleService,
  type InactivityRuleJson,
} from "#schema/inactivityrule/inactivityrule_pb.js";
import type { SimulaClienteSemComprarItemJson } from "#schema/pedido/tools_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { isEmailAddress } from "../../../src/modules/messages/shared/addresses.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { greeting } from "../../core/outbox.ts";
import { escapeHtml } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import { customersWithoutSale, hasDealtSince } from "../orders/shared/inactivity.ts";
import { greetingName } from "../people/shared/contacts.ts";
import { usersOf } from "../people/shared/sellers.ts";
import { refusesMailings } from "../privacy/shared/subscriptions.ts";
import { writeToCustomer } from "./customerMail.ts";

const { method } = InactivityRuleService;
const rules = (context: Context) => context.records(InactivityRuleSchema);
const notices = (context: Context) => context.records(InactivityNoticeSchema);

const inactive = defineEvent({
  key: "crm.cliente_inativo",
  name: "Cliente parou de comprar",
  description: "Um cliente está há muito tempo sem comprar",
  group: "crm",
  hasGroups: true,
  permission: "cadastros.pessoa.consulta",
});

function checked(entry: InactivityRuleJson): InactivityRuleJson {
  if (!(Number(entry.diasSemComprar ?? 0) >= 1))
    throw invalid("Informe há quantos dias o cliente não compra.", "diasSemComprar");
  return { ...entry, name: entry.name?.trim() };
}

rule(method.create, ({ inactivityRule = {} }, context) => ({
  inactivityRule: rules(context).create(checked(inactivityRule)),
}));
rule(method.update, ({ id, inactivityRule = {}, updateMask }, context) => {
  const key = id || inactivityRule.id || "";
  return {
    inactivityRule: rules(context).update(
      key,
      checked(changed(InactivityRuleSchema, rules(context).get(key), inactivityRule, updateMask)),
    ),
  };
});

rule(method.listNotices, ({ ruleId, filter = {} }, context) => ({
  notices: notices(context).list({
    ...filter,
    match: ruleId ? { ruleId } : {},
    orderBy: filter.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt", direction: "DESC" }],
  }),
}));

/** Notices about the customer since his last purchase, by any rule. */
const toldSince = (context: Context, { pessoaId, ultimaVenda = "" }: SimulaClienteSemComprarItemJson) =>
  notices(context)
    .list({ match: { personId: pessoaId! } })
    .filter(({ lastSaleAt = "" }) => Date.parse(lastSaleAt) >= Date.parse(ultimaVenda));

const addressOf = ({ contacts = [] }: PersonJson): string => contacts.find(({ email }) => email)?.email?.trim() ?? "";

/** Ids of the people who are written to at the same address: couples, or one customer who was entered twice. */
type Sharing = () => ReadonlyMap<string, readonly string[]>;

function sharingAddress(context: Context): ReturnType<Sharing> {
  const ids = new Map<string, string[]>();
  for (const person of context.records(PersonSchema).iterate({})) {
    const key = addressOf(person).toLowerCase();
    if (key) ids.set(key, [...(ids.get(key) ?? []), person.id!]);
  }
  return ids;
}

function tellCustomer(
  context: Context,
  { diasSemComprar = 0 }: InactivityRuleJson,
  person: PersonJson,
  { ultimaVenda = "" }: SimulaClienteSemComprarItemJson,
  sharing: Sharing,
): string {
  const address = addressOf(person);
  if (!isEmailAddress(address)) return "no_address";
  if (refusesMailings(context, address)) return "refused";
  const readers = sharing().get(address.toLowerCase()) ?? [person.id!];
  // The rule may look at some of the sales only.
  if (hasDealtSince(context, readers, addDays(today(), -diasSemComprar))) return "bought";
  const others = readers.filter((id) => id !== person.id);
  const isWrittenTo = notices(context)
    .list({ match: { personId: others, customerStatus: "sent" } })
    .some(({ createdAt = "" }) => Date.parse(createdAt) >= Date.parse(ultimaVenda));
  if (others.length && isWrittenTo) return "earlier";
  const org = context.orgs.find(context.orgId);
  const company = companyName(org) || "nossa loja";
  const content = `<p>${greeting(greetingName(person))}!</p><p>Faz tempo que você não aparece em ${escapeHtml(company)}. Sentimos sua falta: passe aqui ou responda esta mensagem.</p>`;
  writeToCustomer(context, person, address, {
    title: `Sentimos sua falta em ${company}`,
    content,
  });
  return "sent";
}

function writeTo(...about: Parameters<typeof tellCustomer>): string {
  try {
    return tellCustomer(...about);
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure;
    return "failed";
  }
}

/** Stores notices and messages in one transaction, so that a stop in between repeats none. */
function tell(
  context: Context,
  entry: InactivityRuleJson,
  found: SimulaClienteSemComprarItemJson[],
  sharing: Sharing,
): void {
  const people = context.records(PersonSchema);
  const isForSeller = entry.destinatario === "DESTINATARIO_VENDEDOR";
  const fresh = found.flatMap((customer) => {
    const person = people.find(customer.pessoaId!);
    const told = toldSince(context, customer);
    if (!person || told.some(({ ruleId }) => ruleId === entry.id)) return [];
    const isWrittenTo = told.some(({ customerStatus }) => customerStatus === "sent");
    return [{ customer, person, isWrittenTo, seller: people.find(person.cliente?.vendedorId ?? "") }];
  });
  for (const [sellerId, own] of Map.groupBy(fresh, ({ seller }) => (isForSeller && seller?.id) || "")) {
    const [{ person: first, customer: since }] = own;
    const notice =
      own.length === 1
        ? {
            title: `${first.name} está há ${since.diasSemComprar} dias sem comprar`,
            body: entry.name ?? "",
            actionUrl: `/pessoas?id=${first.id}`,
          }
        : {
            title: `${own.length} clientes pararam de comprar`,
            body: `${entry.name}: ${own.map(({ person }) => person.name).join(", ")}`,
            actionUrl: "/pessoas",
          };
    const toldUsers = notifyKeeper(context, { event: inactive, ...notice }, usersOf(context, sellerId));
    for (const { customer, person, seller, isWrittenTo } of own)
      notices(context).create({
        ruleId: entry.id,
        personId: person.id,
        personName: person.name,
        sellerName: seller?.name,
        lastSaleAt: customer.ultimaVenda,
        daysWithoutSale: customer.diasSemComprar,
        toldUsers,
        customerStatus: entry.avisaCliente
          ? isWrittenTo
            ? "earlier"
            : writeTo(context, entry, person, customer, sharing)
          : "",
      });
  }
}

/** Customers reported together, in one notice and one transaction: the first run of a rule may find thousands. */
const TOGETHER = 50;

export async function findInactive(context: Context): Promise<void> {
  let known: ReturnType<Sharing> | undefined;
  // The whole register is read only on days on which somebody is written to.
  const sharing: Sharing = () => (known ??= sharingAddress(context));
  for (const entry of rules(context).list()) {
    if (entry.situacao === "SITUACAO_INATIVO" || !(Number(entry.diasSemComprar ?? 0) >= 1)) continue;
    const found = await customersWithoutSale(context, entry);
    for (let start = 0; start < found.length; start += TOGETHER) {
      context.transaction(() => tell(context, entry, found.slice(start, start + TOGETHER), sharing));
      await new Promise((resolve) => setImmediate(resolve));
    }
  }
}

/** Hours between which customers get messages, also if the gateway was off in the morning. */
const [FROM, UNTIL] = [9, 20];
const RUNS = "gateway.InactivityRun";

everyMinute(async (store) => {
  const now = new Date();
  if (now.getHours() < FROM || now.getHours() >= UNTIL) return;
  await forEachCompany(store, async (context) => {
    if (store.get(RUNS, context.orgId, "day")?.data.day === dayOf(now)) return;
    try {
      await findInactive(context);
    } finally {
      if (store.isOpen) store.put(RUNS, context.orgId, { id: "day", data: { day: dayOf(now) } });
    }
  });
});
