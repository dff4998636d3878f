/** Samples of notes from one year: to customers, at the counter, and from suppliers, some of them still at the authority. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { makeAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { fromCents, split, sum, toCents } from "../../../src/core/money/money.ts";
import { recipientFrom } from "../../../src/modules/nfe/shared/recipient.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import { isCompany } from "../../../src/modules/people/shared/stateRegistration.ts";
import type { Context } from "../../core/context.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import { sampleRegistration } from "../../core/samples/registrations.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { newId } from "../../core/records.ts";
import { sampleSigner } from "../settings/shared/certificateSamples.ts";
import { remember, withProtocol } from "./shared/authority.ts";
import { rejection } from "./shared/anyDocument.ts";
import { issueSample, signedXml } from "./shared/emission.ts";
import { noteFromOrders } from "./shared/fromOrders.ts";
import { receiveNote } from "./shared/incoming.ts";
import { issuerOf, type Issuer } from "./shared/issuer.ts";
import { keepNote, makeNote, notes } from "./shared/notes.ts";
import { withTotals } from "./totals.ts";

/**
 * The sample below reads people, products and closed orders from the store, and makes nothing if
 * it finds too few people or products.
 */
export const after = ["config", "fiscalProfiles", "merchandise", "person", "soldDocuments"];

const DAY = 86_400_000;
/**
 * Takes fractions and negative numbers too: ago(0.5) is twelve hours back, ago(-20) lies twenty
 * days ahead, as due dates need.
 */
const ago = (days: number) => new Date(Date.now() - days * DAY).toISOString();

/**
 * Each line picks from the full list anew, so one product can stand in several lines of a note.
 */
const itemsOf = (dice: Dice, products: readonly ProdutoJson[], most: number): NfeProdutoJson[] =>
  Array.from({ length: dice.between(1, most) }, () => {
    const { id: produtoId, valorUnitario } = dice.pick([...products]);
    return { produtoId, valorUnitario, quantidade: dice.between(1, 6) };
  });

function sold(context: Context, dice: Dice, customers: PersonJson[], products: ProdutoJson[]): void {
  // Runs from 340 days ago down to 10, which makes 31 notes.
  for (let days = 340; days > 0; days -= 11) {
    // The flag for resale stands after the spread, so it wins over what recipientFrom tells about
    // the customer.
    const draft = makeNote(context, "nfe", {
      pessoa: { ...recipientFrom(dice.pick(customers)), revenda: true },
      produtos: itemsOf(dice, products, 4),
      estoquePeloPedido: true,
    });
    const note = issueSample(context, draft, ago(days));
    // Of the days in this loop, 329, 252, 175, 98 and 21 can be divided by 7. Those notes are
    // cancelled 0.2 days, or 4.8 hours, after their issue, but only if issueSample has brought
    // them to AUTORIZADA.
    if (days % 7 === 0 && note.situacao === "AUTORIZADA") {
      keepNote(context, {
        ...note,
        situacao: "CANCELADA",
        motivoCancelamento: "Cliente desistiu da compra",
        dataHoraCancelamento: ago(days - 0.2),
      });
    }
  }
  for (let days = 60; days > 0; days -= 3) {
    const draft = makeNote(context, "nfce", { produtos: itemsOf(dice, products, 3), estoquePeloPedido: true });
    // The payment repeats the draft's own total, so the draft has to be made first. withTotals
    // then counts it into totalPago, and with the full amount paid there is no change to give.
    const paid = notes(context).update(
      draft.id!,
      withTotals({
        ...draft,
        pagamentos: [{ id: newId(), formaPagamentoNome: "Dinheiro", tipoPagamento: "DINHEIRO", valor: draft.total }],
      }),
      { version: false },
    );
    issueSample(context, paid, ago(days));
  }
  // Never handed to issueSample, so the list also has a note that is still a draft.
  makeNote(context, "nfe", { pessoa: recipientFrom(customers[0]), produtos: itemsOf(dice, products, 3) });
  const wrong = makeNote(context, "nfe", {
    pessoa: recipientFrom(customers[1]),
    produtos: [{ produtoId: products[0].id, quantidade: 2, valorUnitario: products[0].valorUnitario, ncm: "99999999" }],
  });
  // The faulty state is set by hand, with its message, and issueSample is not called. The text
  // speaks of the first item, which is the only one and has the odd NCM.
  keepNote(context, {
    ...wrong,
    situacao: "INCONSISTENTE",
    rejeicoes: [rejection("", "Confira o NCM do primeiro item.")],
  });
}

/** Consumer notes for some closed sales. */
function fromSales(context: Context): void {
  // The limit counts before the loop skips any order, so fewer than five notes may come of it.
  const closed = context.records(PedidoSchema).list({ match: { tipo: "ped", situacao: "FECHADO" }, limit: 5 });
  for (const order of closed) {
    // Leaves out orders without goods, those that have a consumer note already, and those with
    // services.
    if (!order.produtos?.length || order.nfceId || order.servicos?.length) continue;
    issueSample(context, noteFromOrders(context, { ids: [order.id!], tipo: "nfce" }), new Date().toISOString());
  }
}

/**
 * Turns a supplier into an issuer. The company's own data comes first in the spread, so what isn't
 * replaced here, such as config, stays that of the company.
 */
const asIssuer = (person: PersonJson, own: Issuer): Issuer => {
  const party = recipientFrom(person);
  // State and city code have separate defaults that fit each other: 3106200 is a city in MG, and
  // its first two digits, 31, become the state's code in the access key. Without a registration,
  // one is made from the state and the leading digits of the tax number.
  return {
    ...own,
    regime: "NORMAL",
    csc: "",
    cnpj: party.cpfCnpj ?? "",
    nome: party.nome ?? "",
    fantasia: "",
    ie:
      onlyNumber(party.ie) ||
      sampleRegistration(party.endUf || "MG", (length) => (party.cpfCnpj ?? "").slice(0, length)),
    im: "",
    endereco: party.endEndereco ?? "",
    numero: party.endNumero ?? "",
    bairro: party.endBairro ?? "",
    cidade: party.endCidade ?? "",
    cidadeCodigo: party.endCidadeCod || "3106200",
    uf: party.endUf || "MG",
    cep: party.endCep ?? "",
    telefone: party.telefone ?? "",
  };
};

/** A supplier's note as the authority holds it. */
function supplierNote(
  context: Context,
  dice: Dice,
  supplier: PersonJson,
  products: ProdutoJson[],
  days: number,
  numero: number,
): string {
  // The company is the buyer here: it gives the recipient's data, while the supplier takes the
  // issuer's place.
  const own = issuerOf(context);
  const issuer = asIssuer(supplier, own);
  const at = ago(days);
  // True for 4810, 4815 and 4820. Their items have no barcode and a changed name, so neither leads
  // straight to the product.
  const isStrange = numero % 5 === 0;
  const produtos = Array.from({ length: dice.between(1, 4) }, (_, index): NfeProdutoJson => {
    const product = dice.pick(products);
    // A missing cost gives way to the sale price and then to 10; less than 1 is raised to 1, so no
    // line is free of charge.
    const valorUnitario = Math.max(1, Number(product.precoCusto || product.valorUnitario || 10));
    const quantidade = dice.between(5, 30);
    // Multiplies whole cents: 7 pieces at 19.90 are 7 × 1990 = 13930 cents, or 139.30.
    const total = fromCents(toCents(valorUnitario) * quantidade);
    // The code of the item joins the note's number and the line's index, such as F48100, so a
    // product bought twice comes under two codes. The CFOP begins with 5 within the company's
    // state and with 6 from another one. ICMS on 139.30 is 2507.4 cents, rounded to 25.07.
    return {
      id: newId(),
      codigo: `F${numero}${index}`,
      codigoEan: isStrange ? "" : product.codigoBarra,
      produtoNomeNfe: (isStrange ? `${product.nome} promocional` : product.nome)?.toUpperCase().slice(0, 120),
      un: "UN",
      quantidade,
      valorUnitario,
      total,
      subtotal: total,
      ncm: product.ncm,
      cfop: issuer.uf === own.uf ? "5102" : "6102",
      impostos: {
        icms: {
          origem: "0",
          cst: "00",
          aliquota: 18,
          baseValor: total,
          valor: fromCents(Math.round(toCents(total) * 0.18)),
        },
        pis: { cst: "01" },
        cofins: { cst: "01" },
      },
    };
  });
  const subtotal = sum(produtos.map(({ total }) => total));
  // Two instalments, due 30 and 60 days after the issue. For a note 40 days old, the first was due
  // 10 days ago and the second is due in 20.
  const parts = split(toCents(subtotal), 2);
  // withTotals doesn't calculate lines, so their totals and the subtotal must be there already.
  const note: NfeJson = withTotals({
    tipo: "nfe",
    tipoOperacao: "s",
    finalidadeEmissao: "nor",
    naturezaOperacao: "VENDA DE MERCADORIA",
    serie: 1,
    numero,
    formaEmissao: "1",
    dataHoraEmissao: at,
    subtotal,
    produtos,
    pessoa: {
      nome: own.nome,
      cpfCnpj: own.cnpj,
      ie: own.ie,
      revenda: true,
      endCep: own.cep,
      endEndereco: own.endereco,
      endNumero: own.numero,
      endBairro: own.bairro,
      endCidade: own.cidade,
      endCidadeCod: own.cidadeCodigo,
      endUf: own.uf,
    },
    duplicatas: parts.map((cents, index) => ({
      id: newId(),
      numero: String(index + 1),
      valor: fromCents(cents),
      vencimento: ago(days - 30 * (index + 1)),
    })),
  });
  // Model, series, number, issuer and time have to repeat those of the note. The code is derived
  // from the number, 20177970 for note 4810, so it keeps its eight digits and differs between
  // these notes.
  const chave = makeAccessKey({
    ufCode: issuer.cidadeCodigo.slice(0, 2),
    issuedAt: at,
    issuer: issuer.cnpj,
    model: "55",
    series: 1,
    number: numero,
    code: String(20_000_000 + numero * 37),
  });
  const verdict = {
    cstat: "100",
    text: "Autorizado o uso da NF-e",
    protocol: `131260${String(numero).padStart(9, "0")}`,
    at,
  };
  // The note is signed with its key in it, under the supplier's name, before the protocol is added
  // around the same key.
  const xml = withProtocol(
    signedXml({ ...note, chave }, issuer, sampleSigner(`${issuer.nome.toUpperCase()}:${issuer.cnpj}`)),
    chave,
    verdict,
  );
  // Held under the same key and protocol as in the XML, with the company as recipient. This is
  // done for all supplier notes, also those that are received right away.
  remember(
    context.store,
    { key: chave, issuer: issuer.cnpj, recipient: own.cnpj, cstat: "100", protocol: verdict.protocol, at },
    xml,
  );
  return xml;
}

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const dice = makeDice("notas fiscais");
  const people = context
    .records(PersonSchema)
    .list({ limit: 400 })
    .filter((person) => isCompany(person) && person.address?.length);
  const customers = people.filter((person) => hasRole(person, "customer"));
  const suppliers = people.filter((person) => hasRole(person, "vendor"));
  // The limit counts before the filter. Kits, products with variations and those without NCM or
  // price are left out, as the items made here name just a product and its price.
  const products = context
    .records(ProdutoSchema)
    .list({ match: { situacao: "ATIVO" }, limit: 60 })
    .filter(
      ({ ncm, valorUnitario, variations, composto }) =>
        ncm && valorUnitario && !composto && !Object.keys(variations ?? {}).length,
    );
  // Two customers are the minimum because sold() takes the second one for its faulty note.
  if (customers.length < 2 || !suppliers.length || !products.length) return;
  sold(context, dice, customers, products);
  fromSales(context);
  // Notes 4810 to 4821, from 40 days old down to 7. The first eight, up to 19 days old, are
  // received below.
  const received = Array.from({ length: 12 }, (_, index) =>
    supplierNote(context, dice, dice.pick(suppliers), products, 40 - index * 3, 4810 + index),
  );
  // Leave the last ones at the authority, to be downloaded.
  for (const xml of received.slice(0, 8)) receiveNote(context, xml);
};
export default sample;
export const demoOnly = true;
