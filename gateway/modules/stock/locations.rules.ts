/** Stock locations, whose names are copied to balances and shelf positions of products. */
import { AjusteEstoqueSchema } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { EstoqueSchema, EstoqueService, type EstoqueJson } from "#schema/estoque/estoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { inReaderThread } from "../../core/threads.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { inPieces } from "../../core/pieces.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { livesOn } from "../../core/uses.ts";
import { isStandard } from "../../../src/modules/stock/shared/locations.ts";
import { isActive, tellNewName } from "./shared/locations.ts";

function checkName(context: Context, { id, nome = "" }: EstoqueJson): void {
  const isSame = (other: EstoqueJson) => other.id !== id && fold(other.nome!) === fold(nome.trim());
  if (context.records(EstoqueSchema).list().some(isSame))
    throw invalid(`Já existe um local de estoque "${nome.trim()}".`, "estoque.nome");
}

beforeRestoring(EstoqueSchema, checkName);

const owner = ({ id: userId, name: userName }: Context["user"]) => ({ userId, userName });

rule(EstoqueService.method.list, ({ nome, situacao, ignoreSituacao, ...request }, _context, generic) => {
  const conditions = [
    ...(request.filter?.conditions ?? []),
    ...(nome ? [{ fieldName: "nome", value: nome }] : []),
    ...(!ignoreSituacao && situacao === "ESTOQUE_SITUACAO_INATIVO" ? [{ fieldName: "situacao", value: situacao }] : []),
  ];
  return generic({ ...request, filter: { ...request.filter, conditions } });
});

rule(EstoqueService.method.create, ({ estoque = {} }, context) => {
  checkName(context, { ...estoque, id: undefined });
  return {
    estoque: context.records(EstoqueSchema).create({ ...estoque, nome: estoque.nome?.trim(), ...owner(context.user) }),
  };
});

const bearers = { produto: ProdutoSchema, lote: BatchSchema, serie: SerialSchema };

/** Finds records with the location's name, and products that still have stock there. */
const findBearers = inReaderThread("what bears a stock location's name", (context, { id = "", nome }: EstoqueJson) => {
  const found: string[] = [];
  const full: string[] = [];
  for (const product of context.records(ProdutoSchema).iterate()) {
    const held = product.estoques?.[id];
    if (held || product.localizacoes?.some(({ estoqueNome }) => estoqueNome === nome))
      found.push(`produto ${product.id}`);
    if (held?.quantidade) full.push(product.nome!);
  }
  for (const batch of context.records(BatchSchema).iterate({ match: { stockId: id } })) found.push(`lote ${batch.id}`);
  for (const unit of context.records(SerialSchema).iterate({ match: { stockId: id } })) found.push(`serie ${unit.id}`);
  return { found, full };
});

function renamed(product: ProdutoJson, id: string, before: string, after: string): ProdutoJson {
  const held = product.estoques?.[id];
  const estoques = held ? { ...product.estoques, [id]: { ...held, estoqueNome: after } } : product.estoques;
  const localizacoes = product.localizacoes?.map((shelf) =>
    shelf.estoqueNome === before ? { ...shelf, estoqueNome: after } : shelf,
  );
  return { ...product, estoques, estoquesList: Object.values(estoques ?? {}), localizacoes };
}

/** Copies a location's new name to other records, without a change in their history. */
const renameBearers = inPieces(
  "locationNames",
  "Troca de nome do local de estoque",
  (context, { id, before }: { id: string; before: string }) =>
    (bearer) => {
      const [kind, key = ""] = bearer.split(" ") as [keyof typeof bearers, string?];
      const schema = bearers[kind];
      const record = context.records(schema).find(key) as object | undefined;
      const nome = context.records(EstoqueSchema).find(id)?.nome;
      if (!record || !nome) return;
      const data = kind === "produto" ? renamed(record, id, before, nome) : { ...record, stockName: nome };
      context.store.put(schema.typeName, context.orgId, { id: key, data: data as JsonObject });
    },
);

rule(EstoqueService.method.update, async ({ id = "", ...request }, context, generic) => {
  const locations = context.records(EstoqueSchema);
  const known = locations.get(id || request.estoque?.id || "");
  const wanted = request.estoque?.nome?.trim() ?? known.nome;
  const { found } = wanted === known.nome ? { found: [] } : await findBearers(context, known);
  const { estoque, rest } = context.transaction(() => {
    const before = locations.get(known.id!);
    const { estoque: after = {} } = generic({ ...request, id: before.id });
    checkName(context, after);
    if (isStandard(before) && !isStandard({ nome: after.nome?.trim() }))
      throw invalid(
        `${before.nome} é o local usado quando nenhum outro é escolhido, e não muda de nome.`,
        "estoque.nome",
      );
    if (isStandard(before) && !isActive(after))
      throw invalid(
        `${before.nome} é o local usado quando nenhum outro é escolhido, e não pode ficar inativo.`,
        "estoque.situacao",
      );
    const saved = locations.update(after.id!, { ...after, nome: after.nome!.trim(), ...owner(context.user) });
    tellNewName(context, before.nome!, saved.nome!);
    return { estoque: saved, rest: renameBearers(context, found, { id: before.id!, before: before.nome! }) };
  });
  await rest;
  return { estoque };
});

rule(EstoqueService.method.delete, async (request, context, generic) => {
  const location = context.records(EstoqueSchema).get(request.id ?? "");
  const { nome } = location;
  if (isStandard(location))
    throw invalid(`${nome} é o local usado quando nenhum outro é escolhido, e não pode ser excluído.`, "id");
  const { full } = await findBearers(context, location);
  if (full.length)
    throw invalid(
      `${nome} ainda tem produtos em estoque: ${full.slice(0, 3).join(", ")}${full.length > 3 ? "…" : ""}. Transfira-os ou deixe o local inativo.`,
      "id",
    );
  return generic(request);
});

livesOn({
  of: EstoqueSchema,
  by: AjusteEstoqueSchema,
  at: "estoqueId",
  words: ["o ajuste nº", "ajustes em aberto"],
  only: [{ fieldName: "situacao", value: "SITUACAO_PENDENTE" }],
  remedy: "Finalize o ajuste",
});
