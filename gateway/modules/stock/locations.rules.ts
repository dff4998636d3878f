/** Stock locations: products name their balances and shelves by them. */
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { EstoqueSchema, EstoqueService, type EstoqueJson } from "#schema/estoque/estoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { isActive, isStandard } from "./shared/locations.ts";

function checkName(context: Context, { id, nome = "" }: EstoqueJson): void {
  const isSame = (other: EstoqueJson) => other.id !== id && fold(other.nome!) === fold(nome.trim());
  if (context.records(EstoqueSchema).list().some(isSame)) throw invalid(`Já existe um local de estoque "${nome.trim()}".`, "estoque.nome");
}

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
  return { estoque: context.records(EstoqueSchema).create({ ...estoque, nome: estoque.nome?.trim(), ...owner(context.user) }) };
});

/** The products that hold something there, or did once. */
function productsIn(context: Context, id: string, nome: string): ProdutoJson[] {
  const found: ProdutoJson[] = [];
  for (const product of context.records(ProdutoSchema).iterate()) {
    if (product.estoques?.[id] || product.localizacoes?.some(({ estoqueNome }) => estoqueNome === nome)) found.push(product);
  }
  return found;
}

function rename(product: ProdutoJson, id: string, before: string, after: string): ProdutoJson {
  const held = product.estoques?.[id];
  const estoques = held ? { ...product.estoques, [id]: { ...held, estoqueNome: after } } : product.estoques;
  const localizacoes = product.localizacoes?.map((shelf) => (shelf.estoqueNome === before ? { ...shelf, estoqueNome: after } : shelf));
  return { ...product, estoques, estoquesList: Object.values(estoques ?? {}), localizacoes };
}

rule(EstoqueService.method.update, ({ id = "", ...request }, context, generic) => {
  const before = context.records(EstoqueSchema).get(id || request.estoque?.id || "");
  return context.transaction(() => {
    const { estoque: after = {} } = generic({ ...request, id: before.id });
    checkName(context, after);
    if (isStandard(before) && !isStandard({ nome: after.nome?.trim() })) throw invalid(`${before.nome} é o local usado quando nenhum outro é escolhido, e não muda de nome.`, "estoque.nome");
    if (isStandard(before) && !isActive(after)) throw invalid(`${before.nome} é o local usado quando nenhum outro é escolhido, e não pode ficar inativo.`, "estoque.situacao");
    const estoque = context.records(EstoqueSchema).update(after.id!, { ...after, nome: after.nome!.trim(), ...owner(context.user) });
    if (estoque.nome !== before.nome) {
      for (const product of productsIn(context, before.id!, before.nome!)) {
        const data = rename(product, before.id!, before.nome!, estoque.nome!) as JsonObject;
        // No change of the product, so its history does not tell of it.
        context.store.put(ProdutoSchema.typeName, context.orgId, { id: product.id!, data });
      }
      const match = { stockId: before.id };
      for (const held of [context.records(BatchSchema), context.records(SerialSchema)]) {
        for (const one of held.list({ match })) held.update(one.id!, { ...one, stockName: estoque.nome } as never, { version: false });
      }
    }
    return { estoque };
  });
});

rule(EstoqueService.method.delete, (request, context, generic) => {
  const { id = "", nome = "" } = context.records(EstoqueSchema).get(request.id ?? "");
  if (isStandard({ nome })) throw invalid(`${nome} é o local usado quando nenhum outro é escolhido, e não pode ser excluído.`, "id");
  const full = productsIn(context, id, nome).filter(({ estoques }) => estoques?.[id]?.quantidade);
  if (full.length) {
    const names = full.slice(0, 3).map((product) => product.nome).join(", ");
    throw invalid(`${nome} ainda tem produtos em estoque: ${names}${full.length > 3 ? "…" : ""}. Transfira-os ou deixe o local inativo.`, "id");
  }
  return generic(request);
});
