/** Several companies of one owner: money moves between them, and one pays or receives for another. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { formatDocument } from "../../../../src/core/format/text.ts";
import { groupOfOrg } from "../../../core/access/orgGroups.ts";
import { Context } from "../../../core/context.ts";
import { LOANS } from "../shared/standardChart.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { type Asked, onDay, type Recogniser, type SameMoney } from "./asked.ts";
import { counterparts } from "./counterparts.ts";
import { owedIn } from "./invoices.ts";
import { fullyNamedIn } from "./names.ts";
import { matchWithRest } from "./paying.ts";
import { hasNumber, knownPeople, namesOf } from "./people.ts";

/** The first digits of a CNPJ, which all branches of a company have in common. */
const rootOf = ({ cpfCnpj = "" }: OrgJson): string => (cpfCnpj.length === 14 ? cpfCnpj.slice(0, 8) : "");
const isBranch = (one: OrgJson, other: OrgJson): boolean => rootOf(one) !== "" && rootOf(one) === rootOf(other);

/** The others of the group, and branches in which the user works too. */
function sistersOf({ orgId, orgs, store, caller }: Context): OrgJson[] {
  const own = orgs.get(orgId);
  const branches = Object.keys(caller.user?.orgs ?? {}).filter((id) => isBranch(own, orgs.find(id) ?? {}));
  const ids = new Set([...(groupOfOrg(store, orgId)?.orgIds ?? []), ...branches]);
  return [...ids].flatMap((id) => (id === orgId ? [] : (orgs.find(id) ?? [])));
}

function sistersIn(context: Context, text = ""): OrgJson[] {
  const sisters = sistersOf(context);
  const numbered = sisters.filter((sister) => hasNumber(text, sister));
  if (numbered.length || !sisters.length) return numbered;
  const own = context.orgs.get(context.orgId);
  const [named] = fullyNamedIn([text], [...[own, ...sisters].flatMap(namesOf), ...knownPeople(context, [text])]);
  // Banks know branches by the legal name that they share.
  const calledAs = (sister: OrgJson) => [...namesOf(sister), ...(isBranch(sister, own) ? namesOf(own) : [])];
  return sisters.filter((sister) => calledAs(sister).some((name) => named!.includes(name)));
}

/** The sisters whose statements the user reads as well. */
export function sistersRead(context: Context): { there: Context; name: string }[] {
  const { store, caller } = context;
  const sisters = caller.user ? sistersOf(context) : [];
  return sisters
    .map((sister) => ({ there: new Context(store, { ...caller, orgId: sister.id! }), name: nameOf(context, sister) }))
    .filter(({ there }) => there.can("financeiro.conciliacao.altera"));
}

/** How a sister is called here: branches mostly have the same name. */
function nameOf(context: Context, sister: OrgJson): string {
  const called = companyName(sister);
  if (called !== companyName(context.orgs.get(context.orgId))) return called;
  return sister.name2 || `${called}, CNPJ ${formatDocument(sister.cpfCnpj ?? "")}`;
}

/** The money belongs to the sister, or she owes it: it is neither an expense nor a sale here. */
function lent({ context, line }: Asked, question: string, id?: string): SameMoney[] {
  const loans = accountCalled(context, LOANS);
  const agree: SameMoney["agree"] = (said) => matchWithRest(context, line, [], [], { ...said, ...loans });
  return loans.planoContaId ? [{ question, about: [id], agree }] : [];
}

/** Where one has sold to the other, so much money pays that, though only a part of it. */
const HARDLY_LENT = 28;

/** Money that went to a sister or came from there, such as for her wages. */
export const withSister: Recogniser = (asked) => {
  const { context, line, isIncome, invoices, paid } = asked;
  const [from, what] = isIncome ? ["vir de", "venda"] : ["ir para", "despesa"];
  const paysDebts = invoices.length > 0 && owedIn(invoices) >= paid;
  return sistersIn(context, line.descricao)
    .flatMap((sister) =>
      lent(
        asked,
        `${asked.money()} parecem ${from} ${nameOf(context, sister)}, outra empresa sua: não são ${what}, e ficam em "${LOANS}".`,
        sister.id,
      ),
    )
    .map((same) => (paysDebts ? { ...same, doubt: HARDLY_LENT } : same));
};

/** Debts are paid so many days around their day; a Pix is there at once. */
const NEAR = { movement: 1, title: 45 };

/** Her customer has paid into this account, or her bill was paid from it. Only where the user reads her statements as well. */
export const ofSister: Recogniser = (asked) => {
  const { context, line, isIncome } = asked;
  return sistersRead(context).flatMap(({ there, name }) => {
    const banks = there.records(CaixaSchema).list({ match: { tipo: "TIPO_CAIXA_BANCO" } });
    const open = banks.flatMap(({ id = "" }) => [...counterparts(there, id, [{ ...line, caixaId: id }], NEAR)]);
    const people = open.flatMap(({ person }) => person || []);
    const [named] = people.length ? fullyNamedIn([line.descricao ?? ""], people) : [[]];
    const found = open.find(({ person }) => person && named!.includes(person));
    if (!found) return [];
    const { descricao, data } = found.proposal;
    const isThere = found.kind === "movement";
    const what = isThere ? `${descricao} (${found.person}), ${onDay(data)}` : descricao;
    const todo = isThere
      ? ""
      : ` Registre lá o ${isIncome ? "recebimento" : "pagamento"}, com uma forma que não movimenta o caixa.`;
    return lent(
      asked,
      `${asked.money()} parecem ser de ${name}, outra empresa sua: ${what}. Aqui ficam em "${LOANS}".${todo}`,
      found.id,
    );
  });
};
