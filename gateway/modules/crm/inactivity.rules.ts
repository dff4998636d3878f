/** Each morning, customers who stopped buying: one notice until they buy again. */
import {
  InactivityNoticeSchema,
  InactivityRuleSchema,
  InactivityRuleService,
  type InactivityRuleJson,
} from "#schema/inactivityrule/inactivityrule_pb.js";
import type { SimulaClienteSemComprarItemJson } from "#schema/pedido/tools_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { isEmailAddress } from "../../../src/modules/messages/shared/addresses.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { concerns, defineEvent, events, members, notify } from "../../core/notifications.ts";
import { escapeHtml } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { send } from "../messages/shared/sending.ts";
import { customersWithoutSale } from "../orders/shared/inactivity.ts";
import { refusesMailings, unsubscribePath } from "../privacy/shared/subscriptions.ts";
import { everyDay } from "../titles/shared/daily.ts";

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

/** He was told of already, and has bought nothing since. */
const isNoted = (
  context: Context,
  ruleId: string,
  { pessoaId, ultimaVenda = "" }: SimulaClienteSemComprarItemJson,
): boolean =>
  notices(context)
    .list({ match: { ruleId, personId: pessoaId! } })
    .some(({ lastSaleAt = "" }) => Date.parse(lastSaleAt) >= Date.parse(ultimaVenda));

function tellCustomer(context: Context, person: PersonJson): string {
  const address = person.contacts?.find(({ email }) => email)?.email?.trim() ?? "";
  if (!isEmailAddress(address)) return "no_address";
  if (refusesMailings(context, address)) return "refused";
  const org = context.orgs.find(context.orgId);
  const company = org?.orgCodinome || org?.name || "nossa loja";
  const content = `<p>Olá, ${escapeHtml((person.name ?? "").split(" ")[0])}!</p><p>Faz tempo que você não aparece na ${escapeHtml(company)}. Sentimos sua falta: passe aqui ou responda esta mensagem.</p>`;
  const foot = () => ({ text: "Não quero mais receber", path: unsubscribePath(context, address) });
  send(
    context,
    [
      {
        type: "MESSAGE_TYPE_NOTICE",
        channel: "CHANNEL_EMAIL",
        participantIds: [address],
        participantNames: [person.name ?? ""],
        title: `Sentimos sua falta na ${company}`,
        content,
      },
    ],
    foot,
  );
  return "sent";
}

function note(context: Context, entry: InactivityRuleJson, found: SimulaClienteSemComprarItemJson): void {
  const people = context.records(PersonSchema);
  const person = people.find(found.pessoaId!);
  if (!person || isNoted(context, entry.id!, found)) return;
  const seller = people.find(person.cliente?.vendedorId ?? "");
  const event = events.get(inactive)!;
  const told =
    entry.destinatario === "DESTINATARIO_VENDEDOR"
      ? members(context).filter(({ id }) => id && id === seller?.usuarioId)
      : members(context).filter((user) => concerns(context, event, user));
  const title = `${person.name} está há ${found.diasSemComprar} dias sem comprar`;
  if (told.length)
    notify(
      context,
      { event: inactive, title, body: entry.name ?? "", actionUrl: `/pessoas?id=${person.id}` },
      told.map(({ id }) => id!),
    );
  let customerStatus = "";
  if (entry.avisaCliente) {
    try {
      customerStatus = tellCustomer(context, person);
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      customerStatus = "failed";
    }
  }
  notices(context).create({
    ruleId: entry.id,
    personId: person.id,
    personName: person.name,
    sellerName: seller?.name,
    lastSaleAt: found.ultimaVenda,
    daysWithoutSale: found.diasSemComprar,
    toldUsers: told.length,
    customerStatus,
  });
}

export async function findInactive(context: Context): Promise<void> {
  for (const entry of rules(context).list()) {
    if (entry.situacao === "SITUACAO_INATIVO" || !(Number(entry.diasSemComprar ?? 0) >= 1)) continue;
    // Notice and messages of one customer are one step, so that a stop in between tells nobody twice.
    for (const found of await customersWithoutSale(context, entry))
      context.transaction(() => note(context, entry, found));
  }
}

everyDay(findInactive);
