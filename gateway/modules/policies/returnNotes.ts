/** The fiscal note of a return, with the taxes of the sale's note if the company has that. */
import type { DevolucaoJson, DevolucaoProdutoJson } from "#schema/devolucao/devolucao_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import { unitsText } from "../../../src/modules/nfe/shared/units.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { pick } from "../../core/pick.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepNote, labelOf, makeNote, notes } from "../nfe/shared/notes.ts";
import { leftOf, makeReturn } from "../nfe/shared/returns.ts";
import { orders } from "../orders/shared/orders.ts";
import { saleKey } from "./shared/returns.ts";

const gone = new Set(["CANCELADA", "INUTILIZADA", "DENEGADA"]);
export const isLiving = (note: NfeJson | undefined): note is NfeJson =>
  Boolean(note) && !gone.has(note!.situacao ?? "");

function recipientOf(context: Context, { pessoa = {} }: DevolucaoJson): NfePessoaJson {
  const person = pessoa.id ? context.records(PersonSchema).find(pessoa.id) : undefined;
  if (person) return recipientFrom(person, pessoa.endUf);
  if (!pessoa.cpfCnpj)
    throw invalid("Informe o cliente da devolução, com CPF ou CNPJ, para emitir a nota.", "devolucao.pessoa");
  return {
    ...pick(pessoa, [
      "cpfCnpj",
      "ie",
      "telefone",
      "email",
      "endCep",
      "endEndereco",
      "endNumero",
      "endBairro",
      "endCidade",
      "endUf",
    ]),
    nome: pessoa.nome?.slice(0, 60),
    endCidadeCod: pessoa.endCidadeCodigo,
  };
}

/** The returned items as they are on the sale's note; nothing if one is missing there, such as parts of a kit. */
function itemsOn(context: Context, source: NfeJson, items: readonly DevolucaoProdutoJson[]) {
  const left = leftOf(context, source);
  const wanted = new Map<string, number>();
  for (const { produtoId, variationProductId, produtoNome, quantidade } of items) {
    let rest = Number(quantidade);
    const same = (source.produtos ?? []).filter(
      (item) => item.produtoId === produtoId && (item.variationProductId ?? "") === (variationProductId ?? ""),
    );
    for (const item of same) {
      const taken = Math.min(rest, left.get(item.id!)! - (wanted.get(item.id!) ?? 0));
      if (taken > 0) wanted.set(item.id!, round((wanted.get(item.id!) ?? 0) + taken, 4));
      rest = round(rest - Math.max(0, taken), 6);
    }
    if (rest > 0 && !same.length) return undefined;
    // Notes round what was weighed for a round price.
    if (round(rest, 3) > 0)
      throw invalid(
        `"${produtoNome}" já voltou em outra nota de devolução da ${labelOf(source)}.`,
        "devolucao.produtos",
      );
  }
  return source
    .produtos!.filter(({ id }) => wanted.has(id!))
    .map(({ id, un }) => ({ id, un, quantidadeDevolver: wanted.get(id!)! }));
}

const plainItem = (
  { produtoId, variationProductId, produtoNome, codigo, un, quantidade, total }: DevolucaoProdutoJson,
  cfop: string,
): NfeProdutoJson => ({
  id: newId(),
  produtoId,
  variationProductId,
  produtoNome,
  produtoNomeNfe: produtoNome?.slice(0, 120),
  codigo,
  un: un?.slice(0, 6),
  quantidade,
  cfop,
  valorUnitario: round(Number(total ?? 0) / Number(quantidade), 10),
});

/** Adds the returned serial numbers, if the product has only one item. */
function withUnits(
  context: Context,
  items: readonly NfeProdutoJson[],
  { produtos = [] }: DevolucaoJson,
): NfeProdutoJson[] {
  return items.map((item) => {
    const ids = produtos
      .filter((line) => productIdOf(line) === productIdOf(item))
      .flatMap(({ serialIds = [] }) => serialIds);
    if (!ids.length || items.some((other) => other !== item && productIdOf(other) === productIdOf(item))) return item;
    return { ...item, obs: unitsText(ids.flatMap((id) => context.records(SerialSchema).find(id)?.serialNumber ?? [])) };
  });
}

/** Key of the note with which the goods were sold: as typed, else that of the sale's current note. Refuses if there is none. */
function originOf(context: Context, { chaveNfeOrigem = "", vendaId }: DevolucaoJson): string {
  const typed = chaveNfeOrigem.replace(/[^0-9A-Za-z]/g, "").toUpperCase();
  const known = typed ? notes(context).first({ match: { chave: typed, tipo: ["nfe", "nfce"] } }) : undefined;
  if (known?.situacao === "AUTORIZADA" || (typed && !known)) return typed;
  const order = vendaId ? orders(context).find(vendaId) : undefined;
  const present = order && saleKey(order);
  if (present) return present;
  if (order && [order.nfeSituacao, order.nfceSituacao].includes("PENDENTE"))
    throw invalid(
      `A nota de ${documentLabel(order)} ainda espera a resposta da SEFAZ. Gere a nota da devolução quando ela chegar.`,
    );
  throw invalid(
    known
      ? `A ${labelOf(known)}, com que as mercadorias saíram, está ${known.situacao}. Uma devolução sem nota de origem não recebe NF-e.`
      : "As mercadorias saíram sem nota fiscal. Uma devolução sem nota de origem não recebe NF-e.",
  );
}

/** The return's valid note, or a new one. It moves no stock, since the return itself has done so. */
export function noteOfReturn(context: Context, record: DevolucaoJson): NfeJson {
  const known = record.nfeId ? notes(context).find(record.nfeId) : undefined;
  if (isLiving(known)) return known;
  const chave = originOf(context, record);
  const source = notes(context).first({ match: { chave, tipo: ["nfe", "nfce"], situacao: "AUTORIZADA" } });
  const items = source && itemsOn(context, source, record.produtos ?? []);
  const pessoa = recipientOf(context, record);
  const own = { idDevolucao: record.id, estoquePeloPedido: true };
  if (source && items) {
    const made = makeReturn(context, {
      ids: [source.id!],
      itensADevolver: items,
      force: true,
      destinatarioId: pessoa.id,
    });
    return keepNote(context, {
      ...made,
      ...own,
      produtos: withUnits(context, made.produtos ?? [], record),
      ...(!made.pessoa?.cpfCnpj && { pessoa }),
    });
  }
  const cfop = pessoa.endUf && pessoa.endUf !== issuerOf(context).uf ? "2202" : "1202";
  return makeNote(context, "nfe", {
    ...own,
    finalidadeEmissao: "dev",
    tipoOperacao: "e",
    naturezaOperacao: "DEVOLUÇÃO DE VENDA",
    pessoa,
    produtos: withUnits(
      context,
      (record.produtos ?? []).map((item) => plainItem(item, cfop)),
      record,
    ),
    referencias: [{ id: newId(), chave, createdAt: new Date().toISOString() }],
  });
}
