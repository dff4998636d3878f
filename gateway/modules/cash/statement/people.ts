/** Whose money a bank line may be, by name. Each line asks for people, and very many may be known. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { PersonSchema, type DependentJson, type PersonJson } from "#schema/person/person_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { followRecords } from "../../../core/records.ts";
import { whileRunning } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";
import { orders } from "../../orders/shared/orders.ts";
import { isWage } from "../../titles/shared/advances.ts";
import { titles } from "../../titles/shared/titles.ts";
import { around } from "../shared/balances.ts";
import { lines, movementsOfLine } from "../shared/statementLines.ts";
import {
  fullyNamedIn,
  familyIn,
  isNamedIn,
  isOtherIn,
  isSameNameIn,
  isTelling,
  mayBeNamedIn,
  sendersAmong,
  startsOf,
  withoutDay,
} from "./names.ts";
import { NEAR } from "./reach.ts";

/** Names by how their words begin. One that was changed since, or owes nothing more, stays, and does no harm. */
type Names = Map<string, Set<string>>;
const registers = whileRunning(new Map<Store, Map<string, Names>>());

function add(names: Names, name: string): void {
  for (const start of startsOf(name)) {
    const known = names.get(start);
    if (known) known.add(name);
    else names.set(start, new Set([name]));
  }
}

const isOpen = ({ situacao }: ContasJson) => situacao === "PENDENTE";

followRecords((store, { typeName }, { org, id }) => {
  if (typeName !== PersonSchema.typeName && typeName !== ContasSchema.typeName) return;
  const names = registers.get(store)?.get(org);
  const data = names && store.get(typeName, org, id)?.data;
  if (!data) return;
  const name = typeName === PersonSchema.typeName ? (data as PersonJson).name : isOpen(data) && data.pessoaNome;
  if (name) add(names, name as string);
});

function registerOf(context: Context): Names {
  const { store, orgId } = context;
  const companies = registers.get(store) ?? new Map<string, Names>();
  const known = companies.get(orgId);
  if (known) return known;
  const names: Names = new Map();
  for (const { name } of context.records(PersonSchema).parts(["name"])) if (name) add(names, name);
  const owing = titles(context).parts(["pessoaNome"], { match: { situacao: "PENDENTE" } });
  for (const name of new Set(Array.from(owing, ({ pessoaNome }) => pessoaNome))) if (name) add(names, name);
  registers.set(store, companies.set(orgId, names));
  return names;
}

/** All people of whose names the texts may tell a word: those of the register, and who owes something without being there. */
export function knownPeople(context: Context, texts: readonly string[]): string[] {
  const names = registerOf(context);
  return [...new Set(texts.flatMap(startsOf).flatMap((start) => [...(names.get(start) ?? [])]))];
}

/** For each text the known people whom it names fully. */
export const knownIn = (context: Context, texts: readonly string[]): string[][] =>
  fullyNamedIn(texts, knownPeople(context, texts));

/** Who depends on these people by the register: a mother's family name may be another one than her son's. */
export const dependentsOf = (context: Context, named: readonly string[]): DependentJson[] =>
  named.length
    ? context
        .records(PersonSchema)
        .list({ match: { name: [...named] } })
        .flatMap(({ dependents = [] }) => dependents)
    : [];

const isPrivate = ({ cpfCnpj }: PersonJson): boolean => onlyNumber(cpfCnpj).length === 11;

const recordsOf = (context: Context, named: readonly string[]): PersonJson[] =>
  named.length ? context.records(PersonSchema).list({ match: { name: [...named] } }) : [];

/** Whether these may pay for others than their family, as unions and employers do: private people don't. */
export function mayPayForOthers(context: Context, named: readonly string[]): boolean {
  const people = recordsOf(context, named);
  return !named.length || (people.length > 0 && !people.some(isPrivate));
}

/** Whoever the text names in the register, if he may pay for others. */
export function unionIn(context: Context, text: string): PersonJson | undefined {
  const people = recordsOf(context, knownIn(context, [text])[0]!);
  return people.some(isPrivate) ? undefined : people[0];
}

/** Those; or all known people of whom the text has the first word, perhaps cut off. */
export const maybeIn = (context: Context, text = ""): string[] => mayBeNamedIn(text, knownPeople(context, [text]));

/** Whether the text names a known person, such as a customer or supplier: then the money is his. */
export const namesSomebody = (context: Context, text = ""): boolean => knownIn(context, [text])[0]!.length > 0;

/** The company's names that tell it from others. */
export const namesOf = ({ name = "", name2 = "", orgCodinome = "" }: OrgJson): string[] =>
  [name, name2, orgCodinome].filter(isTelling);

export const hasNumber = (text: string, { cpfCnpj = "" }: OrgJson): boolean =>
  cpfCnpj !== "" && text.replace(/[./-]/g, "").includes(cpfCnpj);

/** Whether the text names the company itself, as banks do where its money comes from another account of its own, or goes there. */
export function namesItself(context: Context, text = ""): boolean {
  const org = context.orgs.get(context.orgId);
  const own = namesOf(org);
  const [named] = own.length ? fullyNamedIn([text], [...own, ...knownPeople(context, [text])]) : [[]];
  return named!.some((one) => own.includes(one)) || hasNumber(text, org);
}

/** So many of the last lines with the same words are looked at. */
const MOST_ALIKE = 12;

/** The last matched lines with the same words, such as each month's "DEB AUT COPEL", the newest first. */
function alikeBefore(
  context: Context,
  { caixaId, descricao = "", data = "" }: ExtratoLancamentoJson,
): ExtratoLancamentoJson[] {
  const value = withoutDay(descricao);
  const isSame = value === descricao;
  return lines(context).list({
    match: { caixaId, situacao: "CONCILIADO", ...(isSame && { descricao }) },
    conditions: [
      ...around([data], 70, 0, "data"),
      ...(isSame ? [] : [{ fieldName: "descricao", operator: "CONTAINS", value } as const]),
    ],
    orderBy: [{ fieldName: "data", direction: "DESC" }],
    limit: MOST_ALIKE,
  });
}

const behind = (context: Context, matched: readonly ExtratoLancamentoJson[]): MovimentoCaixaJson[] =>
  matched.flatMap(movementsOfLine).flatMap((id) => context.records(MovimentoCaixaSchema).find(id) ?? []);

/** What the same words stood for last time. */
export const usuallyFor = (context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] =>
  behind(context, alikeBefore(context, line).slice(0, 1));

/** For whom they have paid: a mother sends the money for each of her children by itself. */
export const usualPayees = (context: Context, line: ExtratoLancamentoJson): string[] => [
  ...new Set(behind(context, alikeBefore(context, line)).flatMap(({ pessoaId }) => pessoaId || [])),
];

/**
 * For money of somebody whom the company has only paid so far, what it had paid him for: a supplier's refund lowers that cost, and what an owner
 * gives back is no sale. Colleagues keep their wages, and buy here.
 */
export function paidBackFor(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { caixaId, valor = 0, data = "", descricao = "" } = line;
  if (valor <= 0) return undefined;
  const theirs = lines(context)
    .list({
      match: { caixaId, situacao: "CONCILIADO" },
      conditions: around([data], 90, 1, "data"),
      orderBy: [{ fieldName: "data", direction: "DESC" }],
    })
    .filter((one) => isSameNameIn(one.descricao ?? "", descricao));
  if (theirs.some((one) => one.valor! > 0)) return undefined;
  return theirs
    .flatMap(movementsOfLine)
    .map((id) => context.records(MovimentoCaixaSchema).find(id))
    .find((one) => one?.planoContaId && !isWage(one));
}

/** The different amounts of these lines, as many as are looked up at a time: a large company has thousands a day. */
export function* amountsOf(open: readonly ExtratoLancamentoJson[], most = 1000): Generator<Cents[]> {
  const all = [...new Set(open.map(({ valor }) => toCents(valor)))];
  for (let start = 0; start < all.length; start += most) yield all.slice(start, start + most);
}

/** Who has paid these amounts around their days, matched or not, or owes them for a sale or a month of a contract. */
export function payersOf(context: Context, open: readonly ExtratoLancamentoJson[]): Map<Cents, Set<string>> {
  const people = new Map<Cents, Set<string>>();
  const note = (amount: Cents, person = "") => {
    if (person) people.set(amount, (people.get(amount) ?? new Set()).add(person));
  };
  const conditions = around(
    open.map(({ data = "" }) => data),
    NEAR.movement,
  );
  for (const cents of amountsOf(open)) {
    const amounts = cents.map(fromCents);
    const paid = context
      .records(MovimentoCaixaSchema)
      .parts(["valor", "pessoaNome"], { match: { valor: amounts }, conditions });
    for (const { valor, pessoaNome } of paid) note(toCents(valor), pessoaNome);
    const owed = orders(context).parts(["divida", "pessoa"], { match: { situacao: "PENDENTE", divida: amounts } });
    for (const { divida, pessoa } of owed) note(toCents(divida), pessoa?.nome);
  }
  // Whoever is known pays several debts at once, a part, or once more, and not what somebody else owes.
  const texts = open.map(({ descricao = "" }) => descricao);
  const senders = knownIn(context, texts);
  open.forEach(({ valor }, place) => senders[place]!.forEach((person) => note(toCents(valor), person)));
  return people;
}

/** Those of whom the line names, and nobody else who shares his first name. */
export function ofSender<One>(
  context: Context,
  line: ExtratoLancamentoJson,
  all: readonly One[],
  personOf: (one: One) => string | undefined,
): One[] {
  const { descricao = "" } = line;
  const named = all.filter((one) => isNamedIn(descricao, personOf(one)) && !isOtherIn(descricao, personOf(one) ?? ""));
  if (!named.length) return [];
  const isSender = sendersAmong(knownPeople(context, [descricao]))(descricao);
  return named.filter((one) => isSender(personOf(one)));
}

/** Those, or else what one other person of the sender's family has: parents pay for their children, and get back what was too much. */
export function ofFamily<One>(
  context: Context,
  line: ExtratoLancamentoJson,
  all: readonly One[],
  personOf: (one: One) => string | undefined,
): One[] {
  const own = ofSender(context, line, all, personOf);
  if (own.length || !all.length) return own;
  const { descricao = "" } = line;
  const dependents = dependentsOf(context, knownIn(context, [descricao])[0]!).map(({ personName }) => personName);
  const children = all.filter((one) => dependents.includes(personOf(one)));
  const family = children.length ? children : familyIn(descricao, all, personOf);
  return new Set(family.map(personOf)).size > 1 ? [] : family;
}
