/** Creates records from an imported note: people, products and sales. Importing it again creates nothing twice. */
import { isDeepStrictEqual } from "node:util";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { NfeImportaXmlRequestJson } from "#schema/nfe/service_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import { formatDocument } from "../../../src/core/format/text.ts";
import { sum } from "../../../src/core/money/money.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import type { Context } from "../../core/context.ts";
import { callRuleNow } from "../../core/rules.ts";
import { mayBe } from "../ai/shared/words.ts";
import { prepared } from "../orders/shared/documents.ts";
import { createOrder, demandRight, tellPages } from "../orders/shared/orders.ts";
import { findByOwnCode } from "../products/shared/find.ts";
import { TEST_ITEM, TEST_NAME } from "./document.ts";
import { personIdOf } from "./shared/incoming.ts";
import { isIncoming, keepNote } from "./shared/notes.ts";
import { tellOrders } from "./shared/orders.ts";
import { orderOrigin, ordersOf } from "./shared/noteSales.ts";

/**
 * The four switches of the request without its file, so that the import rule can pass on whatever
 * remains after it has taken out the file and its extension.
 */
export type Wanted = Pick<
  NfeImportaXmlRequestJson,
  "importaCliente" | "importaTransportador" | "importaProdutos" | "geraPedidos"
>;

/** Finds a product by its barcode, else by the company's own code, which may be that of its former program, else by its name. */
function productOf(context: Context, { codigo, codigoEan, produtoNomeNfe }: NfeProdutoJson): ProdutoJson | undefined {
  // Neither a missing nor an empty code is looked up, so an item without codes can't be linked by
  // one.
  const find = (code = "") => (code ? findByOwnCode(context, code)[0] : undefined);
  const [known, coded] = [find(codigoEan), find(codigo)];
  // A code alone proves little, because two systems may both number their goods from 1: the name
  // must fit as well. For the test environment's fixed item name there is nothing to compare, and
  // the code decides.
  const isMeant = coded && (produtoNomeNfe === TEST_ITEM || mayBe(produtoNomeNfe, coded));
  return (
    known ?? (isMeant ? coded : undefined) ?? context.records(ProdutoSchema).first({ match: { nome: produtoNomeNfe } })
  );
}

/**
 * Gives the item back untouched if it has a product already, or if none is found and none may be
 * created. Otherwise the product's id, name and category are copied into a new item.
 */
function linked(context: Context, item: NfeProdutoJson, mayCreate?: boolean): NfeProdutoJson {
  if (item.produtoId) return item;
  const { codigo, codigoEan, produtoNomeNfe, un, ncm, codigoCest: cest, valorUnitario, impostos } = item;
  const nome = produtoNomeNfe === TEST_ITEM ? `Produto ${codigo}` : produtoNomeNfe;
  // Wrapped in a function so that it runs only after the search has failed. If another product
  // bears the code already, the new one is registered without it instead of sharing it.
  const create = () =>
    callRuleNow(
      ProdutoService.method.create,
      {
        produto: {
          nome,
          un,
          codigoProduto: codigo && findByOwnCode(context, codigo).length ? "" : codigo,
          codigoBarra: codigoEan,
          ncm,
          cest,
          valorUnitario,
          dadosFiscais: { icmsOrigem: impostos?.icms?.origem },
        },
      },
      context,
    ).produto;
  const product = productOf(context, item) ?? (mayCreate ? create() : undefined);
  if (!product) return item;
  // Items name a variation by two ids: the parent goes into produtoId and the variation itself
  // into variationProductId. Both are set here, so an older variation id can't remain beside a new
  // product.
  const parentId = product.variation?.parentId;
  return {
    ...item,
    produtoId: parentId || product.id,
    variationProductId: parentId ? product.id : "",
    produtoNome: product.nome,
    categoriaId: product.categoriaId,
    categoriaNome: product.categoriaNome,
  };
}

/** Creates the sale for a note from another system. It stays open, because its payment is unknown. */
function makeOrder(context: Context, note: NfeJson): PedidoJson {
  const { pessoa = {}, produtos = [], dataHoraEmissao, totalDesconto, totalFrete, total, subtotal } = note;
  const person = pessoa.id ? context.records(PersonSchema).find(pessoa.id) : undefined;
  // What the total holds beyond goods, discount and freight becomes a surcharge. With a total of
  // 130, goods of 100, a discount of 10 and freight of 20, it is 130 - 100 + 10 - 20 = 20. A
  // result below zero is cut to 0.
  const added = sum([total, -Number(subtotal ?? 0), Number(totalDesconto ?? 0), -Number(totalFrete ?? 0)]);
  const sale = {
    tipo: "ped",
    pessoa: person ? customerOf(person) : { nome: pessoa.nome, cpfCnpj: pessoa.cpfCnpj, avulso: true },
    descontoValor: totalDesconto,
    valorFrete: totalFrete,
    acrescimoValor: Math.max(0, added),
    produtos: produtos.map(
      ({ produtoId, variationProductId, produtoNomeNfe: nome, un, quantidade, valorUnitario }) => ({
        produtoId,
        variationProductId,
        nome,
        un,
        quantidade,
        valorUnitario,
      }),
    ),
  };
  demandRight(context, sale, "cria");
  // The sale gets the note's date of issue as its date of creation, not the moment of the import.
  const order = createOrder(context, { ...prepared(context, sale), createdAt: dataHoraEmissao });
  context.afterwards(() => tellPages(context, order));
  return order;
}

/** Stores the note only if it has changed. */
const changed = (context: Context, before: NfeJson, next: NfeJson): NfeJson =>
  isDeepStrictEqual(JSON.parse(JSON.stringify(before)), JSON.parse(JSON.stringify(next)))
    ? before
    : keepNote(context, next);

/** Creates the wanted records, and links the note to them. */
export function withRegisters(context: Context, note: NfeJson, wanted: Wanted): NfeJson {
  const { importaCliente = false, importaTransportador, importaProdutos, geraPedidos } = wanted;
  const { transpNome: nome, transpCpfCnpj: cpfCnpj, transpIe: ie, transpUf: endUf } = note;
  const carrier = { nome, cpfCnpj, ie, endUf, endEndereco: note.transpEndereco, endCidade: note.transpMunicipio };
  // A carrier that the note is linked to already stays. Otherwise the switch tells personIdOf
  // whether it may register one.
  const transpId = note.transpId || personIdOf(context, carrier, "transporter", Boolean(importaTransportador));
  if (isIncoming(note)) {
    // Products of a pending supplier's note are created when it is accepted.
    const isOpen = note.situacao === "PENDENTE" && importaProdutos;
    // The keys are spread in only if they have a value, so a carrier that wasn't found leaves the
    // note's own field alone.
    return changed(context, note, {
      ...note,
      ...(transpId && { transpId }),
      ...(isOpen && { entradaCadastraProdutoNaoVinculado: "sim" }),
    });
  }
  const { pessoa = {} } = note;
  // In the test environment, customer and first item have no real names.
  const nomeCliente = pessoa.nome === TEST_NAME ? `Cliente ${formatDocument(pessoa.cpfCnpj ?? "")}` : pessoa.nome;
  // The readable name serves for finding or registering the customer. The note itself keeps the
  // name that was issued, since only the id is added to its pessoa below.
  const customer = { ...pessoa, nome: nomeCliente };
  const next: NfeJson = {
    ...note,
    ...(transpId && { transpId }),
    pessoa: { ...pessoa, id: pessoa.id || personIdOf(context, customer, "customer", importaCliente) },
    // The products are needed for a sale too.
    produtos: note.produtos?.map((item) => linked(context, item, importaProdutos || geraPedidos)),
  };
  // Entries and notes for other purposes, such as returns, are no sales. An empty purpose counts
  // as a normal note.
  const isSale = next.tipoOperacao !== "e" && (next.finalidadeEmissao || "nor") === "nor";
  // Create no sale if the note has moved its goods itself: they would leave stock twice.
  if (!geraPedidos || !isSale || !next.estoquePeloPedido || ordersOf(next).length) return changed(context, note, next);
  // Made from the linked note, not the one passed in, so that the lines of the sale carry the
  // product ids found above.
  const order = makeOrder(context, next);
  // Items and sale lines are paired by their position, which holds because makeOrder maps the
  // items one to one and in order. The origin added here ties the note to its sale, and ordersOf
  // finds it when the same note is imported again.
  const kept = keepNote(context, {
    ...next,
    origens: [...(next.origens ?? []), orderOrigin(order.id!)],
    produtos: next.produtos?.map((item, index) => ({ ...item, vendaItemId: order.produtos?.[index]?.id })),
  });
  tellOrders(context, kept);
  return kept;
}
