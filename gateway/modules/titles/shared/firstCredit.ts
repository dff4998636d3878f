/**
 * No limit means any amount. Where a company sets limits, whoever may not give credit must not get around them with a customer
 * whom he has just registered: somebody who may looks at that one first.
 */
import { isDeepStrictEqual } from "node:util";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { foldWords } from "../../../../src/core/format/text.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import { Context } from "../../../core/context.ts";
import { tellOfDay } from "../../../core/dayNotices.ts";
import { defineEvent } from "../../../core/notifications.ts";
import { paysNow } from "./unheardCredit.ts";
import { agreedOf, defineApproval, demandApproval } from "../../approvals/shared/approvals.ts";

const CREDIT = "cadastros.pessoa.credito";
/** Whoever manages what customers owe decides on their credit as well. */
export const creditRights = [CREDIT, "financeiro.contas_receber.altera"] as const;
const mayGive = (context: Context): boolean => creditRights.some((key) => context.can(key));

/** What thousands of people get at once, such as another seller, or what follows from other records. */
const joint = new Set([
  "tags",
  "grupoId",
  "grupoNome",
  "status",
  "usuarioNome",
  "contractServiceName",
  "cliente",
  "fields",
]);

/** What somebody has looked at who changes it: who the person is, and what he may owe. */
const judged = (person: PersonJson): object => ({
  ...Object.fromEntries(Object.entries(person).filter(([name]) => !joint.has(name))),
  limit: person.cliente?.limiteCredito || 0,
});

/**
 * Whether somebody who may give credit has had the record in his hands. A joint change proves nothing, nor does what the system
 * writes there: that is also done for a friend who signs in to the portal.
 */
function isVouched({ store, orgId }: Context, { id = "", cpfCnpj, name }: PersonJson): boolean {
  const company = new Context(store, { orgId });
  const versions = company.records(PersonSchema).versions(id);
  // With another CPF, or without one under another name, it was somebody else's.
  const isHis = ({ cpfCnpj: known, name: called }: PersonJson) =>
    known ? known === cpfCnpj : foldWords(called) === foldWords(name);
  const own = versions.filter(
    ({ data }, index) =>
      isHis(data) && !isDeepStrictEqual(judged(data), versions[index + 1] && judged(versions[index + 1]!.data)),
  );
  const authors = new Set(own.map(({ userId }) => userId));
  return (
    !versions.length ||
    [...authors].some((id) => {
      const user = id ? company.users.find(id) : undefined;
      return Boolean(id) && (!user || mayGive(new Context(store, { orgId, user })));
    })
  );
}

const usesLimits = (context: Context): boolean =>
  context
    .records(PersonSchema)
    .exists({ conditions: [{ fieldName: "cliente.limiteCredito", operator: "GT", value: "0" }] });

const unseen = defineEvent({
  key: "vendas.prazo.novos",
  name: "Vendas a prazo a conferir",
  description:
    "Quanto cada colega vendeu a prazo para pessoas que ninguém avaliou, ou que não têm e-mail nem telefone para saber disso",
  group: "vendas",
  permission: CREDIT,
});

export interface Bought {
  documentId: string;
  amount: Cents;
  /** Who has entered it as a purchase on credit. */
  userId?: string;
}

/** Whoever gives credit reads what was sold to somebody whom nobody knows, or who could not be told. */
export function tellUnseenCredit(
  context: Context,
  person: PersonJson,
  { documentId, amount: sold, userId }: Bought,
  isTold: boolean,
): void {
  const isKnown = usesLimits(context) || isVouched(context, person);
  if (!context.caller.user || (isKnown && (isTold || paysNow(context, person.id!)))) return;
  const amount = sold - agreedOf(context, CREDIT, person.id!, documentId);
  const [what, actionUrl] = [person.name ?? "", `/pessoas?id=${person.id}`];
  tellOfDay(context, unseen, "em vendas a prazo a conferir", {
    what,
    amount,
    actionUrl,
    isUsual: true,
    // If he never pays, the word of the week has it again.
    callsNobody: isKnown,
    by: userId && !mayGive(context) ? context.users.find(userId) : undefined,
  });
}

/**
 * `documentId` is the sale: a release holds for it alone. `proven` is what the customer has paid back so far, less what he owes:
 * nobody is asked about so much again.
 */
export function demandFirstCredit(
  context: Context,
  person: PersonJson,
  amount: Cents,
  documentId: string,
  proven: () => Cents,
): void {
  const { id: recordId = "", name } = person;
  if (!context.caller.user || mayGive(context) || isVouched(context, person) || !usesLimits(context)) return;
  if (amount <= proven()) return;
  const valor = fromCents(amount);
  demandApproval(context, {
    type: CREDIT,
    recordId,
    reason: `${name} ainda não tem limite de crédito no cadastro. Vender ${formataDinheiro(valor)} a prazo precisa de liberação.`,
    scope: { valor, parte: documentId },
    isSpent: true,
  });
}

defineApproval({
  type: CREDIT,
  record: PersonSchema,
  measured: true,
  describe: (id, context) => ({
    recordLabel: context.records(PersonSchema).find(id)?.name ?? "",
    recordRoute: `/pessoas?id=${id}`,
  }),
});
