/** What customers may still buy on credit: their limits, which a group of companies may share, and agreements that ask for punctuality. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { ConvenioJson } from "#schema/convenio/convenio_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { countText, formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { groupOfOrg } from "../../../core/access/orgGroups.ts";
import { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { isPast } from "./debt.ts";
import { demandFirstCredit } from "./firstCredit.ts";
import { outstandingBalance, ownDebt, titleLabel, titles } from "./titles.ts";

/** What the customer has bought on credit and paid so far. */
const paidBack = (context: Context, pessoaId: string): Cents =>
  toCents(
    titles(context).sum("valor", {
      match: { tipo: "rec", situacao: "QUITADO", pessoaId, baixadoSistema: undefined },
      conditions: [ownDebt],
    }),
  );

/** The used part of a customer's credit limit. Companies of a group may share one limit. */
function usedCredit(context: Context, { id = "", cpfCnpj }: PersonJson): Cents {
  const group = groupOfOrg(context.store, context.orgId);
  const orgIds = group?.creditLimit === "ORG_GROUP_CREDIT_LIMIT_GROUP_TOTAL" ? group.orgIds! : [context.orgId];
  return orgIds.reduce((sum, orgId) => {
    const there = new Context(context.store, { orgId });
    const people = there.records(PersonSchema);
    const person = people.find(id) ?? (cpfCnpj ? people.first({ match: { cpfCnpj } }) : undefined);
    return sum + toCents(outstandingBalance(there, person?.id ?? ""));
  }, 0);
}

/** What the customer may still owe, in all companies that share his limit. It is worked out each time, and never stored. */
export const creditLeft = (context: Context, person: PersonJson): Cents =>
  toCents(person.cliente?.limiteCredito) - usedCredit(context, person);

/** Refuses a sale on credit beyond the customer's limit, unless the company or the payment method allows it. */
export function demandCredit(
  context: Context,
  personId: string,
  amount: Cents,
  method?: PaymentMethodJson,
  documentId = "",
): void {
  const person = context.records(PersonSchema).find(personId);
  if (!person)
    throw invalid(
      "O cliente não está mais no cadastro, e por isso não compra a prazo. Restaure-o em Registros excluídos, ou escolha outro.",
      "formaPagamentoId",
    );
  if (!isLimited(context, method)) return;
  if (toCents(person.cliente?.limiteCredito)) return demandWithinLimit(context, person, amount);
  const proven = () => paidBack(context, personId) - toCents(outstandingBalance(context, personId));
  demandFirstCredit(context, person, amount, documentId, proven);
}

/** Refuses credit that is planned for later if it exceeds the limit: the goods leave before it is booked. `planned` is that of other sales. */
export function demandPlannedCredit(
  context: Context,
  personId: string,
  amount: Cents,
  method: PaymentMethodJson,
  planned: Cents,
): void {
  const person = context.records(PersonSchema).find(personId);
  if (person && toCents(person.cliente?.limiteCredito) && isLimited(context, method))
    demandWithinLimit(context, person, amount, planned);
}

const isLimited = (context: Context, method?: PaymentMethodJson): boolean =>
  !method?.naoVerificaLimiteCredito &&
  !context.records(ConfigSchema).find(context.orgId)?.vendas?.naoVerificaLimiteCredito;

function demandWithinLimit(context: Context, person: PersonJson, amount: Cents, planned: Cents = 0): void {
  const left = creditLeft(context, person);
  if (amount <= left - planned) return;
  const isOwedElsewhere =
    toCents(person.cliente?.limiteCredito) - left > toCents(outstandingBalance(context, person.id!));
  const less = [
    isOwedElsewhere && "o que deve nas outras empresas do grupo",
    planned && "o que já foi lançado em outras vendas",
  ].filter(Boolean);
  throw invalid(
    `O cliente tem ${formataDinheiro(fromCents(Math.max(0, left - planned)))} de crédito disponível${less.length ? `, descontado ${less.join(" e ")}` : ""}, e esta venda pede ${formataDinheiro(fromCents(amount))}.`,
    "formaPagamentoId",
  );
}

/** Refuses a sale by agreement if the customer is overdue by more days than it allows. Titles that wait for an invoice don't count. */
export function demandPunctuality(context: Context, { id, pessoaId, bloqueiaAtrasoDias = 0 }: ConvenioJson): void {
  if (bloqueiaAtrasoDias <= 0) return;
  const late = titles(context).first({
    match: { tipo: "rec", situacao: "PENDENTE", pessoaId },
    conditions: [
      ownDebt,
      { fieldName: "convenioId", value: id, not: true },
      { fieldName: "vencimento", fieldType: "DATE", operator: "LT", value: addDays(today(), -bloqueiaAtrasoDias) },
    ],
    orderBy: [{ fieldName: "vencimento" }],
  });
  if (late && isPast(late.vencimento!))
    throw invalid(
      `O convênio do cliente está bloqueado: ${titleLabel({ ...late, valor: late.valorAberto })} está atrasada há mais de ${countText(bloqueiaAtrasoDias, "dia", "dias")}.`,
      "formaPagamentoId",
    );
}
