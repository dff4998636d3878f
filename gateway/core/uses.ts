/**
 * Records that others live on: a product takes its taxes from its category, a goal counts the sales of its team. While one of
 * them does, a user can't delete what it lives on, or it would go on with something else unseen.
 *
 *     livesOn({ of: CategoriaSchema, by: ProdutoSchema, at: "categoriaId", words: ["o produto", "produtos"] });
 *
 * Nor can a form that was opened before name one that was deleted since.
 */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { Context } from "./context.ts";
import { invalid, Refusal } from "./errors.ts";
import { findPath } from "./filter.ts";
import type { JsonObject } from "./protoJson.ts";

interface Use {
  of: DescMessage;
  by: DescMessage;
  /** Path of the reference, such as "itens[*].categoriaId". */
  at: string;
  /** Words for one such record, before its name, and for several, after their number. */
  words: readonly [one: string, many: string];
  /** The values by which the record is named, if not by its id: a nozzle names its tank by the number. */
  named?(record: object): readonly unknown[];
  /** Conditions for the records that count, such as open documents. */
  only?: readonly FilterConditionJson[];
  /** A further test that no condition can express. */
  where?(follower: object): boolean;
  /** What the user has to do first, for the message. */
  remedy?: string;
  /** Checks only other companies of the group, which would lose the record too: in his own the user is asked. */
  isElsewhere?: true;
}

export const uses: Use[] = [];
export const livesOn = (use: Use): void => void uses.push(use);

/** What people call a record, whatever its register names it by. */
export const nameOf = (record: JsonObject): string =>
  String(
    record.nome ||
      record.name ||
      record.title ||
      record.razaoSocial ||
      record.pessoaNome ||
      record.personName ||
      record.descricao ||
      record.numero ||
      record.number ||
      "",
  );
const quoted = (record: JsonObject, name = nameOf(record)): string => (name ? ` "${name}"` : "");

/**
 * Refuses the deletion of a record that others refer to. `company`: the name of another company of the group, which would
 * lose it as well.
 */
export function demandUnused(context: Context, desc: DescMessage, id: string, company = ""): void {
  const own = uses.filter(({ of, isElsewhere }) => of === desc && (company || !isElsewhere));
  if (!own.length) return;
  const record = context.records(desc).get(id) as JsonObject;
  const remedies = new Set<string>();
  const found = own.flatMap(({ by, at, words: [one, many], named, only = [], where, remedy }) => {
    const keys = (named?.(record) ?? [id]).filter(Boolean).map(String);
    if (!keys.length) return [];
    const keyed = keys.length > 1 ? { operator: "IN" as const, value: keys.join(",") } : { value: keys[0] };
    const query = { conditions: [...only, { fieldName: at, ...keyed }] };
    const records = context.records(by);
    const those = where && (records.list(query) as JsonObject[]).filter(where);
    const count = those?.length ?? records.count(query);
    if (!count) return [];
    remedies.add(remedy ?? "Troque ali");
    const follower = (those?.[0] ?? records.first(query)) as JsonObject;
    const number = one.endsWith("nº") ? follower.numero || follower.number : "";
    const first = quoted(follower, number ? String(number) : undefined);
    return count === 1 ? `${one}${first}` : `${count.toLocaleString("pt-BR")} ${many}, como${first}`;
  });
  if (found.length)
    throw new Refusal(
      400,
      "IN_USE",
      `"${nameOf(record)}" está em uso${company && ` em ${company}`}: ${found.join("; ")}. ${[...remedies].join(" e ")} antes de excluir.`,
    );
}

/** Refuses new references to deleted records; those already in `before` may stay. */
export function demandLiving(context: Context, desc: DescMessage, record: object, before: object = {}): void {
  // Skip references with conditions (`only`): such documents decide themselves what becomes of them.
  for (const { of, at } of uses.filter(({ by, named, only }) => by === desc && !named && !only)) {
    const { read } = findPath(desc, { fieldName: at });
    const known = new Set(read(before as JsonObject));
    const records = context.records(of);
    for (const id of new Set(read(record as JsonObject).map((value) => String(value ?? "")))) {
      if (!id || known.has(id) || records.find(id)) continue;
      const [gone] = records.hidden({ ids: [id] });
      if (gone)
        throw invalid(`O registro${quoted(gone.data as JsonObject)} foi excluído. Restaure-o, ou escolha outro.`, at);
    }
  }
}
