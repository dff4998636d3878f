/** What the layouts of sales documents are filled with. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { descricaoDoBico } from "../../../src/modules/forecourt/shared/itemDaPista.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { startOf } from "../../../src/core/money/days.ts";
import { customerNotes } from "../../../src/modules/orders/shared/customerNotes.ts";
import { addressText } from "../../../src/modules/orders/shared/deliveryRows.ts";
import { documentType, objectOf, voidText } from "../../../src/modules/orders/shared/documentTypes.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { changeText, isStanding } from "../../../src/modules/orders/shared/totals.ts";
import { warrantyEnd } from "../../../src/modules/orders/shared/warranty.ts";
import { measuresText } from "../../../src/modules/products/shared/measures.ts";
import { isPassedOn } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { mapInPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { keptOf } from "../nfe/shared/kept.ts";
import { glassesUnderWarranty, laboratoryOrder } from "../optics/shared/print.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";
import { notesOf } from "./offPrices.ts";
import { isAwaited } from "./releases.ts";
import { documentLink } from "./sending.rules.ts";
import { FILED, notePaper, ONE_PAPER } from "./shared/copies.ts";
import { joinSales, stepsOf } from "./shared/joining.ts";
import { changeOrder, orders, readOrder } from "./shared/orders.ts";
import { titleOfPart } from "./shared/saleTitles.ts";
import { askedBy, withBill } from "./shared/seenTotals.ts";
import { salesSettings } from "./shared/settings.ts";
import { materialsOf } from "./shared/stock.ts";

const DAY = 86_400_000;
const decimal = (value: unknown) => Number(value).toLocaleString("pt-BR");

interface Parts {
  composition: boolean;
  images: boolean;
  /** The layout has a column for the measures of goods cut to size; otherwise they are below the name. */
  measures?: boolean;
  /** Include the prescription, for the laboratory only. */
  prescription?: boolean;
  /** Whoever keeps the goods hands them out for this paper. */
  fetching?: boolean;
}

/** The text below an item's name. */
function details(
  { composicao = [], obs, observacao, ...line }: PedidoProdutoJson | PedidoServicoJson,
  { composition, measures }: Parts,
): string {
  const { color, size, serial, batch } = line as PedidoProdutoJson;
  // The quantity of parts is stored per square metre: multiply it by the item's area.
  const times = line.un === "M2" ? (line.quantidade ?? 1) : 1;
  const parts = composition
    ? composicao.map((part) =>
        `${decimal((part.quantidade ?? 1) * times)} ${part.un ?? ""} ${part.nome ?? ""}`.replace(/ +/g, " "),
      )
    : [];
  const texts = [
    descricaoDoBico(line as PedidoProdutoJson),
    !measures && measuresText(line as PedidoProdutoJson),
    [color, size].filter(Boolean).join(", "),
    serial?.serialNumbers?.length && `Nº de série ${serial.serialNumbers.join(", ")}`,
    batch?.batchNumber && `Lote ${batch.batchNumber}`,
    ...parts,
    obs,
    observacao,
  ];
  return texts
    .filter(Boolean)
    .map((text) => `\n${text}`)
    .join("");
}

/** The customer's own purchase numbers for the order. */
const purchaseOf = ({ customerPurchase: { orderNumber, commitmentNumber, contractNumber } = {} }: PedidoJson): string =>
  [
    orderNumber && `Pedido ${orderNumber}`,
    commitmentNumber && `Empenho ${commitmentNumber}`,
    contractNumber && `Contrato ${contractNumber}`,
  ]
    .filter(Boolean)
    .join(" · ");

/** Delivery times at midnight mean the whole day. */
const hourOf = (moment?: string): string => formatDatetime(moment, " HH:mm").replace(" 00:00", "");

const isPicture = (name = "") => /\.(jpe?g|png|gif|webp|bmp)$/i.test(name);

export function printData(context: Context, sale: PedidoJson, wanted: Parts, index = 0) {
  const { images, prescription, fetching } = wanted;
  const kept = keptOf(context, sale);
  const order = fetching ? kept : sale;
  const notYet = (prescription && "FAZER") || (fetching && "ENTREGAR");
  const { pessoa = {}, os = {}, produtos = [], servicos = [], pagamentos = [], files = [] } = order;
  const place = [
    pessoa.endEndereco,
    pessoa.endNumero,
    pessoa.endComplemento,
    pessoa.endBairro,
    [pessoa.endCidade, pessoa.endUf].filter(Boolean).join("/"),
  ];
  const received = pagamentos.filter(isStanding);
  const from = Date.parse(order.dataHoraEntrega ?? order.dataHoraFechamento ?? order.createdAt ?? "") || Date.now();
  // Name the serial number, and the machine of a joint order: the warranty covers only these.
  const unitOf = ({ serial, observacao }: PedidoProdutoJson) =>
    [...(serial?.serialNumbers ?? []).map((number) => `Nº de série ${number}`), observacao]
      .filter(Boolean)
      .map((text) => `\n${text}`)
      .join("");
  const warranty = [
    ...(kept.produtos ?? []).map((line) => ({ ...line, name: `${line.nome}${unitOf(line)}` })),
    ...servicos.map((line) => ({ ...line, name: `${line.servicoNome}${unitOf({ observacao: line.observacao })}` })),
  ]
    .map(({ name, ...line }) => ({
      nome: name,
      dias: order.diasGarantia || line.diasGarantia || 0,
      end: warrantyEnd(order, line),
    }))
    .filter(({ dias }) => dias > 0);
  const { garantidorSenha: _1, observacoesInternas: _2, ...shownOs } = os;
  const sold = produtos.map((line) => ({ ...line, detalhes: details(line, wanted), medidas: measuresText(line) }));
  return {
    ...order,
    // Leave out internal data, which customers must not see.
    otica: undefined,
    events: undefined,
    alteracoes: undefined,
    webhooks: undefined,
    comissaoValor: undefined,
    numero: String(order.numero ?? ""),
    documento: documentType(order.tipo).nome,
    // Waiters carry several bills at a time.
    mesa: order.consumptionControl?.number ? order.consumptionControl.displayName : undefined,
    acrescimoNome: order.consumptionControl?.number ? "Taxa de serviço" : "Acréscimo",
    outraPagina: index > 0,
    semValor:
      voidText(order.situacao) || (notYet && documentType(order.tipo).isOffer ? `ORÇAMENTO: NÃO ${notYet}` : ""),
    endereco: place.filter(Boolean).join(", "),
    entregarEm: addressText(order.delivery?.address),
    retirarEm: order.delivery?.pickupLocationName,
    compraCliente: purchaseOf(order),
    obs: customerNotes(order),
    objeto: objectOf(os) || os.numeroSerie || os.acessorios || os.defeitoReclamado || "",
    equipamento: objectOf(os),
    os: shownOs,
    produtos: sold,
    servicos: servicos.map((line) => ({ ...line, detalhes: details(line, wanted) })),
    // A workshop's paper also names what its services use up.
    pecas: [...sold, ...materialsOf(context, order)],
    valorTotal: order.valorTotal ?? 0,
    descontoTotal: order.descontoValor,
    proporcional: order.contract?.proporcional,
    recebimentos: received,
    // The remaining debt is shown only where it isn't the total.
    faltaPagar: received.length || order.valorNotas || order.valorAbatido ? order.divida : undefined,
    entregaPrometida: order.dataHoraEntrega ? undefined : order.previsaoEntrega,
    prazoCombinado: order.dataHoraEntrega ? undefined : order.previsaoEntregaDescricao,
    entregaHora: hourOf(order.previsaoEntrega),
    // Open instalments with their due dates; those of a card are on its own bill, and a wallet was paid.
    vencimentos: received
      .filter(({ avista, tipoPagamento }) => !avista && !isPassedOn(tipoPagamento))
      .flatMap((payment) => {
        const { parcelas = [], formaPagamentoNome } = payment;
        return parcelas.flatMap((part) => {
          const title = titleOfPart(context, payment, part);
          // What others have replaced, such as an invoice, stands there as it was agreed.
          const { vencimento, valor } = title && !title.baixadoSistema ? { ...title, valor: title.valorAberto } : part;
          if (!valor) return [];
          return { parcela: `${part.numero}/${parcelas.length}`, vencimento, valor, formaPagamentoNome };
        });
      }),
    troco: changeText(order),
    garantias: warranty.map(({ nome, dias, end }) => ({
      nome,
      dias,
      ate: end ? startOf(end) : new Date(from + dias * DAY).toISOString(),
    })),
    ...glassesUnderWarranty(order, salesSettings(context).otica),
    ...(prescription && laboratoryOrder(order, salesSettings(context).otica)),
    fotos: images
      ? files
          .filter(({ fileName, name }) => isPicture(fileName || name))
          .map(({ link, name }) => ({ url: link, nome: name }))
      : [],
    infoAdicional: salesSettings(context).impressaoInfoAdicional,
    linkDocumento: order.qrCodeDocumento?.ativo ? documentLink(context, order) : "",
  };
}

/** What came back: it is no more to be handed out. */
function returnedText(context: Context, order: PedidoJson): string {
  const kept = new Map(keptOf(context, order).produtos?.map(({ id, quantidade }) => [id, Number(quantidade)]));
  const back = (order.produtos ?? []).flatMap(({ id, nome, quantidade }) => {
    const count = Number(quantidade ?? 0) - (kept.get(id) ?? 0);
    return count > 0 ? `${quantityText(count)} × ${nome}` : [];
  });
  return back.length ? `Devolvido: ${back.join(", ")}` : "";
}

const PRINTED = "gateway.PrintedSale";
interface Paper {
  at: string;
  by: string;
  userId?: string;
}
const paperOf = ({ store, orgId }: Context, key: string) => store.get(PRINTED, orgId, key)?.data as Paper | undefined;
const fetchingKey = (id = "") => `${id}/retirada`;

/** When the list was printed for which the store room hands out the goods. */
export const listedAt = (context: Context, { id }: PedidoJson): string | undefined =>
  paperOf(context, fetchingKey(id))?.at;

/** The sale as it stood soon after its closing: what is agreed on later proves nothing. */
function asClosed(context: Context, order: PedidoJson): PedidoJson {
  const soon = new Date(Date.parse(order.dataHoraFechamento ?? "") + ONE_PAPER).toISOString();
  const versions = order.id && orders(context).find(order.id) ? orders(context).versions(order.id) : [];
  return (versions.find(({ at }) => at <= soon)?.data as PedidoJson | undefined) ?? order;
}

// Goods may have left for the lists of documents that were merged.
joinSales("printedSales", {
  merged: ({ store, orgId }, sources, { id }) => {
    const known = sources.flatMap((source) => store.get(PRINTED, orgId, fetchingKey(source.id)) ?? []);
    if (known[0]) store.put(PRINTED, orgId, { id: fetchingKey(id), data: known[0].data });
  },
});

/** What a paper is for: the sale, what the customer has left for repair, or what the store room hands out. */
type Purpose = "sale" | "receipt" | "fetching";

/**
 * Whoever hands out goods for a paper reads whether there may be another one, and whether they have been fetched, or came back.
 */
export function copyText(context: Context, order: PedidoJson, purpose: Purpose = "sale"): string {
  const { id = "", situacao, produtos, dataHoraEntrega, dataHoraFechamento = "" } = order;
  const isSold = situacao === "FECHADO";
  if (purpose === "sale" && !(isSold && produtos?.length)) return "";
  // For a quote nobody hands out anything: without prices it describes the work to the customer.
  if (purpose === "fetching" && documentType(order.tipo).isOffer) return "";
  const { store, orgId, caller } = context;
  const { id: userId = "", name = "" } = caller.user ?? {};
  const keys = { sale: id, receipt: `${id}/recebimento`, fetching: fetchingKey(id) };
  const own = paperOf(context, keys[purpose]);
  if (!own) store.put(PRINTED, orgId, { id: keys[purpose], data: { at: new Date().toISOString(), by: name, userId } });
  // The list by which goods were made ready is no second paper for whoever pays afterwards.
  const other = purpose === "receipt" ? undefined : paperOf(context, purpose === "sale" ? keys.fetching : keys.sale);
  const before = own ?? (other && other.at >= dataHoraFechamento ? other : undefined);
  const isLater = (moment: string) => Date.now() - Date.parse(moment) > ONE_PAPER;
  const isOther = before && (before.userId !== userId || isLater(before.at));
  // What nobody was to fetch later was mostly taken along.
  const isLate = purpose !== "receipt" && isSold && isLater(dataHoraFechamento);
  // The parts of a repair are in the machine, whenever that is fetched.
  const isUsed = order.tipo === "os" && purpose === "fetching";
  const isGone = isLate && !before && !dataHoraEntrega && (isUsed || !isAwaited(context, asClosed(context, order)));
  const { nome, telefone, cpfCnpj } = order.pessoa ?? {};
  const isAnybodys = isLate && !isGone && !dataHoraEntrega && !(nome || telefone || cpfCnpj);
  const when = (moment: string) => formatDatetime(moment, "DD/MM/YYYY HH:mm");
  return [
    isOther && `Outra via gerada em ${when(before.at)}, ${before.by ? `por ${before.by}` : "pelo cliente"}`,
    isGone && `Venda de ${when(dataHoraFechamento)}, sem entrega combinada na hora`,
    isAnybodys && "Cliente sem nome: peça o comprovante",
    dataHoraEntrega && `Entregue em ${when(dataHoraEntrega)}`,
    returnedText(context, order),
    // Whoever has written the notes may have wished for more than was sold.
    purpose === "fetching" && notesOf(order) && "Entregue só os itens da lista: as observações não são itens vendidos",
  ]
    .filter(Boolean)
    .join(" · ");
}

/**
 * Somebody else has seen what an open order asks for: the guests of a table, or whoever hands out goods or cuts them by this paper,
 * whatever becomes of the order.
 */
function noteSeen(context: Context, { id = "", situacao, tipo, consumptionControl }: PedidoJson, isForWork: boolean) {
  const isBill = !isForWork && Boolean(consumptionControl?.number);
  if (situacao !== "PENDENTE" || documentType(tipo).isOffer || !(isBill || isForWork)) return;
  const seen = (order: PedidoJson): PedidoJson => {
    if (isBill) return { ...order, totalVisto: withBill(context, order.totalVisto) };
    const { pediu = 0 } = order.totalVisto ?? {};
    const asked = fromCents(askedBy(order));
    return asked > pediu ? { ...order, totalVisto: { ...order.totalVisto, pediu: asked } } : order;
  };
  changeOrder(context, id, seen, { right: null });
}

rule(
  PedidoService.method.printPedido,
  async (
    { ids = [], modelo = "", mostraComposicao = false, mostraMedidas = false, incluirImagens = false },
    context,
  ) => {
    if (!ids.length) throw invalid("Escolha o que deve ser impresso.", "ids");
    const { modulo, template = "" } = findReport(context, { nome: modelo, modulo: "pedido_impressao" });
    const prescription = modulo === "pedido_otica_os";
    if (prescription) context.demand("vendas.otica.consulta");
    const measures = modulo === "pedido_impressao_medidas";
    // Whatever a company calls its own list for the store room, it names quantities and no amounts.
    const hasAmounts = /\{valor|\|(moeda|preco)\b/.test(template);
    const isList = modulo === "pedido_impressao" && template.includes("{quantidade") && !hasAmounts;
    const fetching = modulo === "os_requisicao_pecas" || isList;
    const parts = {
      prescription,
      fetching,
      measures,
      composition: mostraComposicao || mostraMedidas || measures,
      images: incluirImagens,
    };
    const isForGoods = modulo!.startsWith("pedido_impressao");
    const purpose = modulo === "os_recebimento" ? "receipt" : fetching ? "fetching" : isForGoods ? "sale" : undefined;
    const data = await mapInPortions(ids.entries(), ([index, id]) => {
      const order = readOrder(context, id);
      if (prescription) for (const step of stepsOf("prescribed", order)) step(context, order);
      if (purpose !== "receipt") noteSeen(context, order, fetching || measures);
      // Whoever prints many at once files them.
      if (purpose === "sale" && ids.length < FILED) notePaper(context, order);
      const copia = purpose ? copyText(context, order, purpose) : "";
      return { ...printData(context, order, parts, index), copia };
    });
    // Each page has its document's name as the title; other layouts have their own, such as "Termo de garantia".
    const isPlain =
      modulo!.startsWith("pedido_impressao") || (modulo === "os_orcamento" && data.every(({ tipo }) => tipo === "orc"));
    const title = isPlain ? { title: "" } : {};
    return { response: await reportAnswer(context, { modulo: modulo!, name: modelo, data: { ...title, data } }) };
  },
);
