/**
 * The one way from sales to their note of services. Whoever asks again gets the same note.
 */
import type { NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { fromCents, round, share, sum, toCents } from "../../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { withLineKeys } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { asCharged } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { demandOneCustomer, isServiceProduct, proportionalOfGoods } from "../../nfe/shared/fromOrders.ts";
import { orderOrigin, ordersOf } from "../../nfe/shared/orders.ts";
import { orders } from "../../orders/shared/orders.ts";
import { issueNote } from "./emission.ts";
import { computed, customerOf, keepNote, labelOf, makeNote, mayChange, notes } from "./notes.ts";
import { tellOrders } from "./orders.ts";

const gone = new Set<string | undefined>(["SITUACAO_CANCELADA", "SITUACAO_SUBSTITUIDA"]);

type Line = Pick<
  PedidoServicoJson,
  "id" | "quantidade" | "valorUnitario" | "descontoValor" | "descontoRateado" | "acrescimoValor" | "un" | "obs"
>;

/** A surcharge is part of the price, as the customer pays it. */
function itemOf(line: Line, extra: number, more: ServicoItemJson): ServicoItemJson {
  const quantidade = Number(line.quantidade ?? 0);
  const added = toCents(sum([line.acrescimoValor, fromCents(extra)]));
  const valorUnitario =
    added && quantidade
      ? round(Number(line.valorUnitario ?? 0) + fromCents(added) / quantidade, 10)
      : Number(line.valorUnitario ?? 0);
  return {
    id: newId(),
    vendaItemId: line.id,
    quantidade,
    valorUnitario,
    un: line.un,
    obs: line.obs?.slice(0, 500),
    descontoIncondicional: sum([line.descontoValor, line.descontoRateado]),
    ...more,
  };
}

function serviceOf(line: PedidoServicoJson, extra: number): ServicoItemJson {
  const coding = line.nfse?.codigoServicoCodigo
    ? {
        codigoServico: line.nfse.codigoServicoCodigo.replace(/\D/g, ""),
        descricaoServico: line.nfse.codigoServicoNome,
        cnae: line.nfse.cnaeCodigo,
        codigoNbs: line.nfse.codigoNbs,
      }
    : {};
  return itemOf(line, extra, { servicoId: line.servicoId, servicoNome: line.servicoNome, ...coding });
}

function productOf(context: Context, line: PedidoProdutoJson, extra: number): ServicoItemJson {
  const own = context.records(ProdutoSchema).find(line.produtoId ?? "")?.servicoNfse ?? {};
  return itemOf(line, extra, {
    servicoNome: line.nome,
    codigoServicoId: own.codigoServicoId,
    codigoServico: own.codigoServicoCodigo?.replace(/\D/g, ""),
    descricaoServico: own.codigoServicoNome,
    cnae: own.cnaeCodigo,
    codigoNbs: own.codigoNbs,
  });
}

/**
 * The services that were sold, and products that are services by law. What the sale charges on top goes with its goods,
 * where it has any; of a contract's cycle that is longer or shorter, or settles something, each has its part.
 */
function itemsOf(context: Context, order: PedidoJson): ServicoItemJson[] {
  const { servicos = [], produtos = [], acrescimoValor } = order;
  const sold = servicos.filter(({ quantidade, total }) => Number(quantidade) > 0 && Number(total ?? 0) > 0);
  const products = produtos.filter((line) => isServiceProduct(context, line) && Number(line.quantidade) > 0);
  const hasGoods = produtos.some((line) => !isServiceProduct(context, line) && !line.comodato);
  const weights = [...sold.map(({ total }) => total), ...products.map(({ valorTotal }) => valorTotal)];
  const beside = toCents(order.contract?.proporcional) - proportionalOfGoods(context, order);
  const extra = share(weights.length ? beside + (hasGoods ? 0 : toCents(acrescimoValor)) : 0, weights);
  return [
    ...sold.map((line, place) => serviceOf(line, extra[place])),
    ...products.map((line, place) => productOf(context, line, extra[sold.length + place])),
  ];
}

function customerFrom(context: Context, { pessoa = {} }: PedidoJson, pessoaId = ""): NfseJson["tomador"] {
  const person = context.records(PersonSchema).find(pessoaId || pessoa.id || "");
  if (person && pessoaId && pessoaId !== pessoa.id) return customerOf(person);
  const known = person ? customerOf(person) : { codigoPais: "1058" };
  const endereco = pessoa.endEndereco
    ? {
        cep: pessoa.endCep,
        logradouro: pessoa.endEndereco,
        numero: pessoa.endNumero,
        bairro: pessoa.endBairro?.slice(0, 60),
        municipio: pessoa.endCidade,
        codigoMunicipio: pessoa.endCidadeCodigo,
        uf: pessoa.endUf,
      }
    : known.endereco;
  return {
    ...known,
    endereco,
    id: pessoa.id,
    nome: pessoa.nome?.slice(0, 150) || known.nome,
    cpfCnpj: onlyCpfCnpj(pessoa.cpfCnpj) || known.cpfCnpj,
    email: pessoa.email || known.email,
    fone: pessoa.telefone || known.fone,
  };
}

export interface ServiceNoteRequest {
  ids: readonly string[];
  /** In place of the sale's customer. */
  pessoaId?: string;
}

/** The sales' note: the one that they have, or a new one. Whether the user may see the sales is asked before. */
export function noteFromOrders(context: Context, { ids, pessoaId }: ServiceNoteRequest): NfseJson {
  return context.transaction(() => {
    const sales = ids.map((id) => orders(context).get(id));
    if (!sales.length) throw invalid("Escolha os pedidos da nota.", "ids");
    const living = sales
      .flatMap(({ nfseId, dfe }) => notes(context).find(nfseId || dfe?.nfse?.id || "") ?? [])
      .find(({ situacao }) => !gone.has(situacao));
    if (living) {
      const missing = sales.find(({ id }) => !living.origens?.includes(orderOrigin(id!)));
      if (missing)
        throw invalid(
          `Um dos pedidos já tem uma NFS-e, sem ${documentLabel(missing)}. Gere as notas em separado.`,
          "ids",
        );
      return living;
    }
    for (const order of sales) {
      if (order.situacao === "CANCELADO" || documentType(order.tipo).isOffer)
        throw invalid(`${documentLabel(order)} não pode gerar uma nota.`, "ids");
      if (order.contract && !toCents(order.valorTotal))
        throw invalid(`${documentLabel(order)} não custa nada: um crédito o pagou, e não há nota a emitir.`, "ids");
    }
    if (!pessoaId) demandOneCustomer(sales);
    const servicos = withLineKeys(sales).flatMap((order) => itemsOf(context, order));
    if (!servicos.length) throw invalid("Não há serviços para a nota. Os produtos vão na NF-e ou na NFC-e.", "ids");
    const [first] = sales;
    const tomador = customerFrom(context, first, pessoaId);
    const note = makeNote(context, {
      servicos,
      tomador,
      semTomador: !tomador?.nome,
      informacoesComplementares: { numeroPedido: first.customerPurchase?.orderNumber },
      obs: `Ref. ${sales.map((order) => documentLabel(order)).join(", ")}`,
      origens: sales.map(({ id }) => orderOrigin(id!)),
    });
    tellOrders(context, note);
    return note;
  });
}

/** Makes the note and sends it, unless it is only to be made. While the city hall is silent the answer is PROCESSANDO. */
export async function issueFromOrders(
  context: Context,
  request: ServiceNoteRequest & { apenasGerar?: boolean },
): Promise<NfseJson> {
  const note = noteFromOrders(context, request);
  return request.apenasGerar ? note : issueNote(context, note.id!);
}

const servicesOf = (context: Context, order: PedidoJson): string =>
  JSON.stringify(itemsOf(context, order).map(({ id: _, ...item }) => item));

/**
 * A note that was not sent yet follows what changes in its sale: services, prices and customer. Under one that was sent,
 * the services and their prices stay.
 */
export function followSale(context: Context, order: PedidoJson, before: PedidoJson): void {
  const note = order.nfseId ? notes(context).find(order.nfseId) : undefined;
  if (!note || gone.has(note.situacao) || !note.servicos?.some(({ vendaItemId }) => vendaItemId)) return;
  const isOther = servicesOf(context, order) !== servicesOf(context, before);
  if (!mayChange(note)) {
    if (isOther && servicesOf(context, asCharged(order)) !== servicesOf(context, asCharged(before)))
      throw new Refusal(
        409,
        "NOTA_VALIDA",
        `Os serviços não podem mais mudar: ${documentLabel(order)} tem a ${labelOf(note)} emitida. Cancele a nota antes.`,
      );
    return;
  }
  const isOtherCustomer =
    JSON.stringify(order.pessoa) !== JSON.stringify(before.pessoa) &&
    (note.tomador?.id ?? "") === (before.pessoa?.id ?? "");
  if (!isOther && !isOtherCustomer) return;
  const sales = ordersOf(note).map((id) => (id === order.id ? order : orders(context).get(id)));
  const known = new Map(note.servicos.map((item) => [item.vendaItemId, item]));
  // What somebody typed into a line's codes stays.
  const fresh = withLineKeys(sales)
    .flatMap((sale) => itemsOf(context, sale))
    .map((item) => {
      const own = known.get(item.vendaItemId);
      return own
        ? {
            ...own,
            quantidade: item.quantidade,
            valorUnitario: item.valorUnitario,
            descontoIncondicional: item.descontoIncondicional,
            servicoNome: item.servicoNome,
          }
        : item;
    });
  const added = note.servicos.filter(({ vendaItemId }) => !vendaItemId);
  const tomador = isOtherCustomer ? customerFrom(context, order) : note.tomador;
  keepNote(
    context,
    computed(context, {
      ...note,
      tomador,
      semTomador: isOtherCustomer ? !tomador?.nome : note.semTomador,
      servicos: isOther ? [...fresh, ...added] : note.servicos,
    }),
  );
}
