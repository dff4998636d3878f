/**
 * Records that others live on: a product takes its taxes from its category, a goal counts the sales of its team. While one of
 * them does, a user can't delete what it lives on, or it would go on with something else unseen.
 *
 *     livesOn({ of: CategoriaSchema, by: ProdutoSchema, at: "categoriaId", words: ["o produto", "produtos"] });
 */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { Context } from "./context.ts";
import { invalid } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";

interface Use {
  of: DescMessage;
  by: DescMessage;
  /** Where it names the record, such as "itens[*].categoriaId". */
  at: string;
  /** Of one, before its name, and of several, behind their number. */
  words: readonly [one: string, many: string];
  /** Which of them count, such as open documents. */
  only?: readonly FilterConditionJson[];
}

const uses: Use[] = [];
export const livesOn = (use: Use): void => void uses.push(use);

const nameOf = (record: JsonObject): string =>
  String(
    record.nome || record.name || record.razaoSocial || record.pessoaNome || record.descricao || record.numero || "",
  );

export function demandUnused(context: Context, desc: DescMessage, id: string): void {
  const found = uses
    .filter(({ of }) => of === desc)
    .flatMap(({ by, at, words: [one, many], only = [] }) => {
      const query = { conditions: [...only, { fieldName: at, value: id }] };
      const records = context.records(by);
      const count = records.count(query);
      if (!count) return [];
      const first = nameOf(records.first(query) as JsonObject);
      return count === 1 ? `${one} "${first}"` : `${count.toLocaleString("pt-BR")} ${many}, como "${first}"`;
    });
  if (!found.length) return;
  const name = nameOf(context.records(desc).get(id) as JsonObject);
  throw invalid(`"${name}" está em uso: ${found.join("; ")}. Troque ali antes de excluir.`);
}
