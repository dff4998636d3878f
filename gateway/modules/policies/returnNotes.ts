/** The fiscal note of a return, with the taxes of the sale's note if the company has that. */
import { isDeepStrictEqual } from "node:util";
import type { DevolucaoJson, DevolucaoProdutoJson } from "#schema/devolucao/devolucao_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import type { ItemDevolucaoJson } from "#schema/nfe/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import {
  addCents,
  proportion,
  round,
  share as shareOut,
  sum,
  toCents,
  type Cents,
} from "../../../src/core/money/money.ts";
import { keysNamed, parseChaveAcesso } from "../../../src/modules/nfe/shared/accessKey.ts";
import { SALE_RETURN } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import { unitsText } from "../../../src/modules/nfe/shared/units.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { eachOnce, pick } from "../../core/pick.ts";
import { itemsFor, piecesOn } from "../nfe/shared/bearing.ts";
import { demandNoCancellation } from "../nfe/shared/cancellation.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepNote, labelOf, makeNote, mayChange, notes } from "../nfe/shared/notes.ts";
import { addedTo, leftOf, makeReturn, salesBorne, type Back } from "../nfe/shared/returns.ts";
import { orders } from "../orders/shared/orders.ts";
import { replacementsOf } from "../stock/shared/whereabouts.ts";
import { notedBack, noteOfSale, priceOf, returns, saleKey } from "./shared/returns.ts";

const gone = new Set(["CANCELADA", "INUTILIZADA", "DENEGADA"]);
export const isLiving = (note: NfeJson | undefined): note is NfeJson =>
  Boolean(note) && !gone.has(note!.situacao ?? "");

/** Whether the authority has the note, or may have it. A draft can still be deleted. */
export const isSent = (note: NfeJson | undefined): boolean =>
  isLiving(note) && Boolean(note.numero || !mayChange(note));

const hasAddress = ({ endCep, endEndereco, endBairro, endCidadeCod, endUf }: NfePessoaJson = {}): boolean =>
  [endCep, endEndereco, endBairro, endCidadeCod, endUf].every(Boolean);

/** Who brings back what he has bought without a name gives none either: the company then names itself. */
function ownCompany(context: Context): NfePessoaJson {
  const { nome, cnpj: cpfCnpj, ie, cep, endereco, numero, bairro, cidade, cidadeCodigo, uf } = issuerOf(context);
  return {
    ...{ nome: nome.slice(0, 60), cpfCnpj, ie, endCep: cep, endEndereco: endereco.slice(0, 60), endNumero: numero },
    ...{ endBairro: bairro.slice(0, 60), endCidade: cidade, endCidadeCod: cidadeCodigo, endUf: uf },
  };
}

/** `isFree`: the sale's note names nobody either. */
function recipientOf(context: Context, { pessoa = {} }: DevolucaoJson, isFree = false): NfePessoaJson {
  const address = {
    ...pick(pessoa, ["endCep", "endNumero", "endUf"]),
    endEndereco: pessoa.endEndereco?.slice(0, 60),
    endBairro: pessoa.endBairro?.slice(0, 60),
    endCidade: pessoa.endCidade?.slice(0, 60),
    endCidadeCod: pessoa.endCidadeCodigo,
  };
  const person = pessoa.id ? context.records(PersonSchema).find(pessoa.id) : undefined;
  if (isFree && !(person ?? pessoa).cpfCnpj) return ownCompany(context);
  if (person) {
    const known = recipientFrom(person, pessoa.endUf, pessoa.ie);
    // Whoever takes the goods back may ask the customer for an address, and not be allowed to change the register.
    return hasAddress(known) || !hasAddress(address) ? known : { ...known, ...address };
  }
  if (!pessoa.cpfCnpj) throw invalid("Quem devolveu? A nota precisa de nome e CPF ou CNPJ.", "devolucao.pessoa");
  return {
    ...pick(pessoa, ["cpfCnpj", "ie", "telefone", "email"]),
    ...address,
    nome: pessoa.nome?.slice(0, 60),
  };
}

/** Says that the note will need the customer's address, as long as he is there to be asked. */
export function missingAddress(context: Context, record: DevolucaoJson): string | undefined {
  if (!record.chaveNfeOrigem || !record.pessoa?.cpfCnpj) return undefined;
  const recipient = recipientOf(context, record);
  return hasAddress(recipient)
    ? undefined
    : `A nota da devolução precisa do endereço de ${recipient.nome}, que falta no cadastro. Pergunte-o agora.`;
}

const isLike =
  ({ produtoId, variationProductId }: DevolucaoProdutoJson) =>
  (item: NfeProdutoJson): boolean =>
    item.produtoId === produtoId && (item.variationProductId ?? "") === (variationProductId ?? "");

interface Chosen {
  items: ItemDevolucaoJson[];
  /** What comes back for each item of the note. */
  values: Map<string, Back>;
}

/** Whether ICMS-ST and IPI are all that the note added to the item's price. */
const isAddedAlone = ({ impostos: { icms } = {} }: NfeProdutoJson): boolean =>
  !toCents(icms?.stFcpValor) && !toCents(icms?.desoneracaoValor);

/** The returned pieces that the sale's note bears, as its items; nothing if one is missing there. */
function itemsOn(context: Context, source: NfeJson, record: DevolucaoJson): Chosen | undefined {
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  const left = leftOf(context, source);
  const noted = order && notedBack(context, order, record, source);
  const values = new Map<string, Back>();
  const wanted = new Map<string, number>();
  const surcharges = shareOut(
    toCents(record.valorAcrescimo),
    (record.produtos ?? []).map(({ total }) => total),
  );
  for (const [place, returned] of (record.produtos ?? []).entries()) {
    const { produtoNome, quantidade, total } = returned;
    const pieces = noted?.get(returned.id!) ?? Number(quantidade);
    if (!pieces) continue;
    const line = order?.produtos?.find(({ id }) => id === returned.vendaItemId);
    const own = order && line ? itemsFor(source, order, line) : (source.produtos ?? []).filter(isLike(returned));
    if (!own.length) return undefined;
    const share = line && own[0].vendaItemId ? pieces / piecesOn(source, order!, line) : undefined;
    const taken: { item: NfeProdutoJson; quantity: number }[] = [];
    // The parts of a kit come back alike.
    for (const same of Map.groupBy(own, productIdOf).values()) {
      const whole = same.reduce((sum, item) => sum + Number(item.quantidade ?? 0), 0);
      let rest = round(share === undefined ? pieces : share * whole, 4);
      for (const item of same) {
        const quantity = Math.min(rest, left.get(item.id!)!);
        if (quantity <= 0) continue;
        taken.push({ item, quantity });
        left.set(item.id!, round(left.get(item.id!)! - quantity, 4));
        rest = round(rest - quantity, 4);
      }
      // Notes round what was weighed for a round price.
      if (round(rest, 3) > 0)
        throw invalid(
          `"${produtoNome}" já voltou em outra nota de devolução da ${labelOf(source)}.`,
          "devolucao.produtos",
        );
    }
    const prices = taken.map(({ item, quantity }) => (Number(item.subtotal ?? 0) * quantity) / Number(item.quantidade));
    const shares = shareOut(proportion(toCents(total) + surcharges[place]!, pieces, quantidade), prices);
    const taxes = shareOut(
      toCents(returned.valorImpostos),
      taken.map(({ item, quantity }) => (addedTo(item) * quantity) / Number(item.quantidade)),
    );
    for (const [index, { item, quantity }] of taken.entries()) {
      wanted.set(item.id!, round((wanted.get(item.id!) ?? 0) + quantity, 4));
      const { value = 0, taxes: before = 0 } = values.get(item.id!) ?? {};
      values.set(item.id!, {
        value: value + shares[index]!,
        // Other taxes than these two came back as well, or none when it was finished.
        ...(isAddedAlone(item) && taxes[index] && { taxes: before + taxes[index] }),
      });
    }
  }
  const items = source.produtos!.filter(({ id }) => wanted.has(id!));
  return { items: items.map(({ id, un }) => ({ id, un, quantidadeDevolver: wanted.get(id!)! })), values };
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

// --- The customer's own note

/** Whether the customer has issued it to send goods back to the company. */
export const isCustomers = ({ tipo, naturezaOperacao }: NfeJson): boolean =>
  tipo === "nfeentrada" && naturezaOperacao === SALE_RETURN;

/** Keys of the notes with which the returned goods had left. */
function keysOf(context: Context, { chaveNfeOrigem = "", vendaId = "" }: DevolucaoJson): string[] {
  const order = vendaId ? orders(context).find(vendaId) : undefined;
  const sold = order && noteOfSale(context, order);
  const all = sold ? [sold, ...replacementsOf(context, [sold])] : [];
  return [...new Set([chaveNfeOrigem, ...all.map(({ chave = "" }) => chave)])].filter(Boolean);
}

const quantities = <Item extends { produtoId?: string; variationProductId?: string }>(
  items: readonly Item[],
  quantityOf: (item: Item) => number,
) =>
  new Map(
    [...Map.groupBy(items, productIdOf)].map(([product, same]) => [
      product,
      round(
        same.reduce((sum, item) => sum + quantityOf(item), 0),
        3,
      ),
    ]),
  );

/** Whether the note is about the goods of this return. Items that are linked to no product can only be compared by their worth. */
function isFor(note: NfeJson, record: DevolucaoJson): boolean {
  const { produtos = [], valorImpostos } = record;
  const items = note.produtos ?? [];
  if (items.every(({ produtoId }) => produtoId))
    return isDeepStrictEqual(
      quantities(items, stockQuantity),
      quantities(produtos, ({ quantidade }) => Number(quantidade ?? 0)),
    );
  return [priceOf(record), sum([priceOf(record), valorImpostos])].map(toCents).includes(toCents(note.total));
}

/** What the note of a return comes to. */
const worthOf = (record: DevolucaoJson): Cents => toCents(sum([priceOf(record), record.valorImpostos]));

/** Returns of several sales for which a customer has issued one note. */
const joined = (records: readonly DevolucaoJson[]): DevolucaoJson => ({
  produtos: records.flatMap(({ produtos = [] }) => produtos),
  total: sum(records.map(priceOf)),
  valorImpostos: sum(records.map(({ valorImpostos }) => valorImpostos)),
});

/** Accepted notes of customers that return goods of the same sale, and are not used up by other returns. */
export function freeNotes(context: Context, record: DevolucaoJson): NfeJson[] {
  const value = keysOf(context, record).join(",");
  const accepted = value
    ? notes(context).list({
        match: { tipo: "nfeentrada", situacao: "ACEITA", naturezaOperacao: SALE_RETURN },
        conditions: [{ fieldName: "referencias[*].chave", operator: "IN", value }],
        orderBy: [{ fieldName: "dataHoraEmissao" }],
      })
    : [];
  return accepted.filter(({ id, total }) => {
    const others = returns(context).list({ match: { nfeId: id } });
    return !others.length || addCents(others.map(worthOf)) + worthOf(record) <= toCents(total);
  });
}

/** The customer's own note of this return, if he has issued one. */
export const customersNote = (context: Context, record: DevolucaoJson): NfeJson | undefined =>
  freeNotes(context, record).find((note) => isFor(note, record));

/** Matches an accepted note of a customer with a finished return, and says what is still to be done. */
export function takeCustomersNote(
  context: Context,
  note: NfeJson,
  link: (record: DevolucaoJson, note: NfeJson) => void,
): string[] {
  const chaveNfeOrigem = keysNamed(note);
  const sold = chaveNfeOrigem.length ? notes(context).list({ match: { chave: chaveNfeOrigem } }) : [];
  const vendaId = [...new Set(sold.flatMap((one) => salesBorne(context, one)))];
  const finished = [{ vendaId }, { chaveNfeOrigem }].flatMap((match) =>
    Object.values(match)[0]!.length
      ? returns(context).list({
          match: { ...match, situacao: "FINALIZADA" },
          orderBy: [{ fieldName: "dataHoraFinalizacao" }],
        })
      : [],
  );
  const fitting = finished.filter((record) => isFor(note, record));
  const noteOf = ({ nfeId = "" }: DevolucaoJson) => (nfeId ? notes(context).find(nfeId) : undefined);
  // Found by its sale and by its note, a return stands there twice.
  const waiting = eachOnce(finished).filter((record) => !isSent(noteOf(record)));
  const one = waiting.find((record) => isFor(note, record));
  const open = one ? [one] : waiting.length > 1 && isFor(note, joined(waiting)) ? waiting : [];
  for (const record of open) {
    const draft = noteOf(record);
    if (isLiving(draft)) notes(context).hide(draft.id!);
    link(record, note);
  }
  if (one) return [`Esta nota é da devolução nº ${one.numero}.`];
  if (open.length)
    return [
      `Esta nota é das devoluções ${new Intl.ListFormat("pt-BR").format(open.map(({ numero }) => `nº ${numero}`))}.`,
    ];
  const noted = fitting.find((record) => !isCustomers(noteOf(record)!));
  if (noted)
    throw new Refusal(
      409,
      "DEVOLUCAO_COM_NOTA",
      `A devolução nº ${noted.numero} já tem a NF-e ${noted.nfeNumero}. Cancele-a, ou recuse esta nota.`,
    );
  const sales = vendaId.flatMap((id) => orders(context).find(id) ?? []).map(({ numero }) => `nº ${numero}`);
  return [
    `A mercadoria desta nota ainda não voltou ao estoque, e o cliente não tem crédito. Gere a devolução${sales.length ? ` do pedido ${sales.join(", ")}` : ""}.`,
  ];
}

/** The return's valid note, or a new one. It moves no stock, since the return itself has done so. */
export function noteOfReturn(context: Context, record: DevolucaoJson): NfeJson {
  const known = record.nfeId ? notes(context).find(record.nfeId) : undefined;
  if (isLiving(known)) return known;
  const chave = originOf(context, record);
  const source = notes(context).first({ match: { chave, tipo: ["nfe", "nfce"], situacao: "AUTORIZADA" } });
  // Once that is through, nothing has left with it that could come back.
  if (source) demandNoCancellation(context, source);
  const chosen = source && itemsOn(context, source, record);
  if (chosen && !chosen.items.length)
    throw invalid(
      `A ${labelOf(source)} foi emitida sem o que voltou nesta devolução, que por isso não precisa de nota.`,
    );
  const isFree = parseChaveAcesso(chave)?.modelo === noteKinds.nfce.model && !source?.pessoa?.cpfCnpj;
  const pessoa = recipientOf(context, record, isFree);
  const own = { idDevolucao: record.id, estoquePeloPedido: true };
  if (source && chosen) {
    // The note goes to whom the sale's one names, such as an insurer.
    const destinatarioId = source.pessoa?.cpfCnpj && source.tipo === "nfe" ? "" : pessoa.id;
    const request = { ids: [source.id!], itensADevolver: chosen.items, force: true, destinatarioId };
    const made = makeReturn(context, request, chosen.values);
    const lacksAddress = made.pessoa?.cpfCnpj === pessoa.cpfCnpj && !hasAddress(made.pessoa);
    return keepNote(context, {
      ...made,
      ...own,
      produtos: withUnits(context, made.produtos ?? [], record),
      ...((!made.pessoa?.cpfCnpj || lacksAddress) && { pessoa }),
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
