/** Whose money a line of a bank statement may be, by name. Each line asks for them, and the register may have very many. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { Context } from "../../../core/context.ts";
import { followRecords } from "../../../core/records.ts";
import { whileRunning } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";
import { titles } from "../../titles/shared/titles.ts";
import { fullyNamedIn, startsOf } from "./names.ts";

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

/** Whether the text names a known person, such as a customer or supplier: then the money is his. */
export const namesSomebody = (context: Context, text = ""): boolean => knownIn(context, [text])[0]!.length > 0;
