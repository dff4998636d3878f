/** The documents of the receipt printer: the coupon of an NFC-e, the receipt of a sale, a kitchen ticket and a test page. */
import type { ProducaoJobJson } from "#schema/pedido/production_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { amountText } from "@/core/format/numbers";
import { formatDocument } from "@/core/format/text";
import { toCents } from "@/core/money/money";
import { descricaoDoBico } from "@/modules/forecourt/shared/itemDaPista";
import { cleanKey } from "@/modules/nfe/shared/accessKey";
import { voidText } from "@/modules/orders/shared/documentTypes";
import { changeText, isEffective } from "@/modules/orders/shared/totals";
import { CupomEscPos } from "../escPos";

export { CupomEscPos } from "../escPos";

const money = (value: unknown) =>
  Number(value ?? 0).toLocaleString("pt-BR", { minimumFractionDigits: 2, maximumFractionDigits: 2 });
const unitPrice = (value: unknown) =>
  Number(value ?? 0).toLocaleString("pt-BR", { minimumFractionDigits: 2, maximumFractionDigits: 4 });

const paymentNames: Record<string, string> = {
  "01": "Dinheiro",
  "02": "Cheque",
  "03": "Cartao de Credito",
  "04": "Cartao de Debito",
  "05": "Credito Loja",
  "10": "Vale Alimentacao",
  "11": "Vale Refeicao",
  "12": "Vale Presente",
  "13": "Vale Combustivel",
  "14": "Duplicata Mercantil",
  "15": "Boleto Bancario",
  "16": "Deposito Bancario",
  "17": "PIX",
  "18": "Transferencia bancaria, Carteira Digital",
  "19": "Cashback",
  "20": "PIX Estatico",
  "21": "Credito em Loja",
  "90": "Sem Pagamento",
};

// --- Reading the note

const entities: Record<string, string> = { lt: "<", gt: ">", amp: "&", quot: '"', apos: "'" };
const unescape = (text: string) =>
  text.replace(/&(#x?[\da-f]+|\w+);/gi, (whole, name: string) => {
    if (name.startsWith("#")) return String.fromCodePoint(Number(name.slice(1).replace(/^x/i, "0x")));
    return entities[name] ?? whole;
  });

/** The inner text of every element of exactly this name. */
function elements(xml: string, name: string): string[] {
  return [...xml.matchAll(new RegExp(`<(?:\\w+:)?${name}(?:\\s[^>]*)?>([\\s\\S]*?)</(?:\\w+:)?${name}>`, "g"))].map(
    ([, inner = ""]) => inner,
  );
}

function textAt(xml: string, ...path: string[]): string {
  let inner: string | undefined = xml;
  for (const name of path) inner = elements(inner, name)[0] ?? "";
  const cdata = /<!\[CDATA\[([\s\S]*?)\]\]>/.exec(inner);
  return cdata ? cdata[1]! : unescape(inner).trim();
}

const joined = (separator: string, ...parts: string[]) => parts.filter(Boolean).join(separator);

export function leXmlNfce(xml: string) {
  const at = (...path: string[]) => textAt(xml, ...path);
  const numberAt = (...path: string[]) => Number(at(...path)) || 0;
  const place = (name: string) => at("emit", "enderEmit", name);
  const [dest] = elements(xml, "dest");
  return {
    emitente: {
      nome: at("emit", "xFant") || at("emit", "xNome"),
      razaoSocial: at("emit", "xNome"),
      cnpj: at("emit", "CNPJ"),
      ie: at("emit", "IE"),
      endereco: joined(
        " - ",
        joined(", ", place("xLgr"), place("nro")),
        place("xBairro"),
        joined("/", place("xMun"), place("UF")),
      ),
    },
    consumidor:
      dest === undefined
        ? undefined
        : {
            documento: textAt(dest, "CPF") || textAt(dest, "CNPJ") || textAt(dest, "idEstrangeiro"),
            nome: textAt(dest, "xNome"),
          },
    itens: elements(xml, "det").map((item) => {
      const product = elements(item, "prod")[0] ?? "";
      const value = (name: string) => Number(textAt(product, name)) || 0;
      return {
        codigo: textAt(product, "cProd"),
        descricao: textAt(product, "xProd"),
        quantidade: value("qCom"),
        un: textAt(product, "uCom"),
        valorUnitario: value("vUnCom"),
        total: value("vProd"),
      };
    }),
    totalProdutos: numberAt("ICMSTot", "vProd"),
    desconto: numberAt("ICMSTot", "vDesc"),
    acrescimos: numberAt("ICMSTot", "vOutro") + numberAt("ICMSTot", "vFrete") + numberAt("ICMSTot", "vSeg"),
    total: numberAt("ICMSTot", "vNF"),
    tributos: numberAt("ICMSTot", "vTotTrib"),
    pagamentos: elements(xml, "detPag").map((payment) => ({
      forma: paymentNames[textAt(payment, "tPag")] ?? "Outros",
      valor: Number(textAt(payment, "vPag")) || 0,
    })),
    troco: numberAt("pag", "vTroco"),
    numero: numberAt("ide", "nNF"),
    serie: numberAt("ide", "serie"),
    emissao: at("ide", "dhEmi"),
    homologacao: at("ide", "tpAmb") === "2",
    contingencia: at("ide", "tpEmis") === "9",
    chave: cleanKey(/<(?:\w+:)?infNFe\s[^>]*Id="NFe([\dA-Z]{44})"/.exec(xml)?.[1]),
    qrcode: at("qrCode"),
    urlConsulta: at("urlChave"),
    protocolo: at("infProt", "nProt"),
    autorizacao: at("infProt", "dhRecbto"),
    informacoes: at("infAdic", "infCpl"),
  };
}

// --- Documents

/** The document stays as it was signed: `voided` tells that the note counts no more. */
export function geraCupomNfce(xml: string, colunas = 48, voided = ""): Uint8Array {
  const note = leXmlNfce(xml);
  if (!note.chave) throw new Error("XML da NFC-e sem chave de acesso");
  const { emitente, consumidor } = note;
  const coupon = new CupomEscPos(colunas).centro(emitente.nome, true);
  if (emitente.razaoSocial && emitente.razaoSocial !== emitente.nome) coupon.centro(emitente.razaoSocial);
  coupon.centro(`CNPJ ${formatDocument(emitente.cnpj)}  IE ${emitente.ie}`);
  if (emitente.endereco) coupon.centro(emitente.endereco);
  coupon.separador().centro("DANFE NFC-e - Documento Auxiliar da Nota Fiscal de Consumidor Eletronica");
  if (voided) coupon.centro(voided, true);
  if (note.homologacao) coupon.centro("EMITIDA EM AMBIENTE DE HOMOLOGACAO - SEM VALOR FISCAL", true);
  if (note.contingencia) {
    coupon.centro("EMITIDA EM CONTINGENCIA", true);
    if (!note.protocolo) coupon.centro("Pendente de autorizacao");
  }
  coupon.separador().texto("CODIGO DESCRICAO").colunado("QTD UN x VL UNIT", "VL TOTAL");
  for (const item of note.itens) {
    coupon
      .paragrafo(`${item.codigo} ${item.descricao}`)
      .colunado(
        `  ${amountText(item.quantidade, item.un)} ${item.un} x ${unitPrice(item.valorUnitario)}`,
        money(item.total),
      );
  }
  coupon
    .separador()
    .colunado("QTD. TOTAL DE ITENS", String(note.itens.length))
    .colunado("VALOR TOTAL R$", money(note.totalProdutos));
  if (note.desconto > 0) coupon.colunado("DESCONTO R$", money(note.desconto));
  if (note.acrescimos > 0) coupon.colunado("ACRESCIMOS R$", money(note.acrescimos));
  coupon.colunado("VALOR A PAGAR R$", money(note.total), true).colunado("FORMA DE PAGAMENTO", "VALOR PAGO R$");
  for (const { forma, valor } of note.pagamentos) coupon.colunado(forma, money(valor));
  if (note.troco > 0) coupon.colunado("TROCO R$", money(note.troco));
  coupon
    .separador()
    .centro("Consulte pela Chave de Acesso em", true)
    .centro(note.urlConsulta)
    .centro(note.chave.replace(/(.{4})(?=.)/g, "$1 "));
  coupon.separador();
  if (consumidor?.documento) {
    coupon.centro(`CONSUMIDOR - CPF/CNPJ ${formatDocument(consumidor.documento)}`, true);
    if (consumidor.nome) coupon.centro(consumidor.nome);
  } else coupon.centro("CONSUMIDOR NAO IDENTIFICADO", true);
  coupon.centro(
    `NFC-e n ${String(note.numero).padStart(9, "0")} Serie ${String(note.serie).padStart(3, "0")} ${formatDatetime(note.emissao)}`,
    true,
  );
  if (note.protocolo)
    coupon
      .centro(`Protocolo de autorizacao: ${note.protocolo}`)
      .centro(`Data de autorizacao: ${formatDatetime(note.autorizacao)}`);
  coupon.qrcode(note.qrcode);
  if (note.tributos > 0)
    coupon.centro(`Tributos Totais Incidentes (Lei Federal 12.741/2012): R$ ${money(note.tributos)}`);
  if (note.informacoes) coupon.separador().paragrafo(note.informacoes);
  return coupon.fim();
}

interface ReceiptOrg {
  name?: string;
  nome?: string;
  cpfCnpj?: string;
}

/** The receipt of a sale. Its lines add up to the total: with services and surcharge, without cancelled or failed payments. */
export function geraComprovanteVenda(sale: PedidoJson, org: ReceiptOrg, colunas = 48): Uint8Array {
  const receipt = new CupomEscPos(colunas).centro(org.name || org.nome || "", true);
  if (org.cpfCnpj) receipt.centro(`CNPJ/CPF ${formatDocument(org.cpfCnpj)}`);
  if (voidText(sale.situacao)) receipt.separador().centro(voidText(sale.situacao), true);
  receipt.separador().centro("COMPROVANTE DE VENDA - NAO E DOCUMENTO FISCAL", true);
  receipt.centro(
    `Venda ${sale.numero ?? ""}${sale.localId ? ` (${sale.localId})` : ""} ${formatDatetime(sale.createdAt)}`,
  );
  if (sale.pessoa?.nome) receipt.centro(`Cliente: ${sale.pessoa.nome}`);
  receipt.separador().colunado("ITEM", "TOTAL");
  const lines = [
    ...(sale.produtos ?? []),
    ...(sale.servicos ?? []).map((line) => ({ ...line, nome: line.servicoNome, valorTotal: line.total })),
  ];
  for (const line of lines) {
    const { codigo, nome, quantidade, un, valorUnitario, valorTotal } = line;
    receipt
      .paragrafo(joined(" ", codigo ?? "", nome ?? ""))
      .colunado(`  ${amountText(quantidade, un)} ${un ?? ""} x ${unitPrice(valorUnitario)}`, money(valorTotal));
    const nozzle = descricaoDoBico(line as PedidoProdutoJson).replaceAll(" · ", " - ");
    if (nozzle) receipt.paragrafo(`  ${nozzle}`);
  }
  receipt.separador().colunado("QTD. TOTAL DE ITENS", String(lines.length));
  if (Number(sale.descontoValor) > 0) receipt.colunado("DESCONTO R$", money(sale.descontoValor));
  const surcharge = toCents(sale.acrescimoValor) + toCents(sale.valorFrete);
  if (surcharge > 0) receipt.colunado("ACRESCIMO R$", money(surcharge / 100));
  receipt.colunado("TOTAL R$", money(sale.valorTotal), true);
  if (sale.valorNotas) receipt.colunado("IMPOSTOS DA NOTA R$", money(sale.valorNotas));
  if (sale.valorAbatido) receipt.colunado("DEVOLVIDO R$", money(-sale.valorAbatido));
  for (const payment of (sale.pagamentos ?? []).filter(isEffective))
    receipt.colunado(payment.formaPagamentoNome || "Pagamento", money(payment.valorPago));
  const change = changeText(sale);
  if (change) receipt.colunado("TROCO", change);
  if (sale.cashbackAplicadosCaption) receipt.paragrafo(sale.cashbackAplicadosCaption);
  return receipt.fim();
}

export function geraComandaProducao(
  { mesaCartao, setor, dataHora, itens = [] }: ProducaoJobJson,
  colunas = 48,
  isReprint = false,
): Uint8Array {
  const ticket = new CupomEscPos(colunas).centro(mesaCartao || "BALCAO", true);
  // Mark a reprint, so that nobody cooks the order twice.
  if (isReprint) ticket.centro("SEGUNDA VIA - JA PEDIDO ANTES", true);
  ticket.centro(joined(" - ", setor ?? "", dataHora ?? "")).separador();
  for (const { nome, quantidade, un, obs, cancelado } of itens) {
    if (cancelado) ticket.centro("CANCELADO", true);
    ticket.paragrafo(`${amountText(quantidade, un)} ${un ?? ""} ${nome ?? ""}`);
    if (obs) ticket.paragrafo(`  >> ${obs}`);
  }
  return ticket.fim();
}

export const geraTesteImpressao = (colunas = 48): Uint8Array =>
  new CupomEscPos(colunas)
    .centro("TESTE DE IMPRESSAO", true)
    .texto("1234567890".repeat(Math.ceil(colunas / 10)).slice(0, colunas))
    .centro("A linha de numeros acima deve ocupar uma linha so, de ponta a ponta.")
    .qrcode("TESTE DE QR CODE")
    .centro("Sem o QR code acima, a impressora nao imprime o QR code da NFC-e.")
    .fim();
