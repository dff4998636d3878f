/** Writes a note as XML in the official layout 4.00, whose order of elements is fixed. */
import type { ImpostosJson, NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { ImpostoIbsCbsJson } from "#schema/nfe/reform_pb.js";
import type { NfeJson, NfeLocalJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import type { OrigemCombustivelJson } from "#schema/produto/produto_pb.js";
import { onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, round, sum, toCents, type Decimal } from "../../../src/core/money/money.ts";
import { isOnlySentBack, modFreteOpcoes, purposes, taxpayerKind } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { destinationOf } from "../../../src/modules/nfe/shared/redoneItems.ts";
import { PIS_COFINS_END } from "../../../src/modules/tax/shared/reform.ts";
import { paymentTypeFacts } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { localTime, writeXml, type Xml, type XmlObject } from "../../core/xml.ts";
import { BOTTLED_GAS, fuelName, fuelsOn } from "../tax/shared/fuels.ts";
import { fiscalText as text, neighbourhoodText } from "./shared/fiscalText.ts";
import { crtOf, type Issuer } from "./shared/issuer.ts";
import { BROUGHT_HOME } from "./shared/presence.ts";
import { documentElement, registrationOf } from "./shared/anyDocument.ts";

export const NAMESPACE = "http://www.portalfiscal.inf.br/nfe";
const VERSION = "4.00";
const PROGRAM = "Orbiva 1.0";
/** Prescribed name for the test environment, so that no test note can be mistaken for a valid one. */
export const TEST_NAME = "NF-E EMITIDA EM AMBIENTE DE HOMOLOGACAO - SEM VALOR FISCAL";
export const TEST_ITEM = "NOTA FISCAL EMITIDA EM AMBIENTE DE HOMOLOGACAO - SEM VALOR FISCAL";

const money = (value?: Decimal) => round(value).toFixed(2);
const rate = (value?: Decimal) => round(value, 4).toFixed(4);
const optional = (value: Decimal, write: (value: Decimal) => string = money) =>
  Number(value ?? 0) ? write(value) : undefined;
const weight = (value: Decimal) => round(value, 3).toFixed(3);
/** Up to 4 decimals for quantities, and 10 for prices, without trailing zeros. */
const upTo = (value: Decimal, decimals: number) =>
  round(value, decimals)
    .toFixed(decimals)
    .replace(/(\.\d*?)0+$/, "$1")
    .replace(/\.$/, "");

/**
 * Quantity and price as notes state them. They take four decimals of a quantity: of one with more, such as saffron that was
 * weighed for 20 reais, the price is the one at which the rest comes to the same total.
 */
export function statedAmounts({ quantidade, valorUnitario, total }: NfeProdutoJson) {
  const quantity = round(quantidade, 4);
  return quantity && quantity !== Number(quantidade)
    ? { quantidade: quantity, valorUnitario: round(Number(total) / quantity, 10) }
    : { quantidade, valorUnitario };
}

const digits = (value?: string) => onlyNumber(value) || undefined;

interface Address {
  endereco?: string;
  numero?: string;
  bairro?: string;
  cidade?: string;
  cidadeCodigo?: string;
  uf?: string;
  cep?: string;
}

const address = ({ endereco, numero, bairro, cidade, cidadeCodigo, uf, cep }: Address, phone?: string): XmlObject => ({
  xLgr: text(endereco),
  nro: text(numero) ?? "S/N",
  xBairro: text(bairro),
  cMun: digits(cidadeCodigo),
  xMun: text(cidade),
  UF: uf,
  CEP: digits(cep),
  cPais: "1058",
  xPais: "BRASIL",
  fone: /\d{6,14}$/.exec(digits(phone) ?? "")?.[0],
});

const place = (local?: NfeLocalJson): Xml =>
  local?.endereco
    ? {
        ...documentElement(local.cpfCnpj),
        xNome: text(local.nome),
        ...address({ ...local, bairro: neighbourhoodText(local.bairro) }),
        cPais: undefined,
        xPais: undefined,
      }
    : undefined;

const homeOf = (pessoa: NfePessoaJson): Address => ({
  endereco: pessoa.endEndereco,
  numero: pessoa.endNumero,
  bairro: pessoa.endBairro,
  cidade: pessoa.endCidade,
  cidadeCodigo: pessoa.endCidadeCod,
  uf: pessoa.endUf,
  cep: pessoa.endCep,
});

/** Whether nothing is missing that documents want of an address. Consumers' notes go out without one, unlike all others. */
const isWhole = ({ endereco, bairro, cidade, cidadeCodigo, uf, cep }: Address): boolean =>
  [endereco, bairro, cidade].every((part) => (text(part)?.length ?? 0) > 1) &&
  Boolean(digits(cidadeCodigo) && uf) &&
  [0, 8].includes(onlyNumber(cep).length);

/** The recipient. A buyer without registration, or without any document, has no such elements. */
function recipient(pessoa: NfePessoaJson, isConsumerNote: boolean): Xml {
  const document = documentElement(pessoa.cpfCnpj);
  if (isConsumerNote && !document.CNPJ && !document.CPF) return undefined;
  const kind = isConsumerNote ? "9" : taxpayerKind(pessoa);
  const home = homeOf(pessoa);
  return {
    ...document,
    xNome: TEST_NAME,
    enderDest: !isConsumerNote || isWhole(home) ? address(home, pessoa.telefone) : undefined,
    indIEDest: kind,
    IE: kind === "1" ? digits(pessoa.ie) : undefined,
    email: text(pessoa.email),
  };
}

type Icms = NonNullable<ImpostosJson["icms"]>;

/** Groups of elements for ICMS, from which each tax situation takes its own. */
function icmsParts(icms: Icms) {
  return {
    own: {
      modBC: icms.modalidadeCalculo || "3",
      pRedBC: optional(icms.reducaoBase, rate),
      vBC: money(icms.baseValor),
      pICMS: rate(icms.aliquota),
      vICMS: money(icms.valor),
    },
    fcp: icms.fcpValor
      ? { vBCFCP: money(icms.baseValor), pFCP: rate(icms.fcpAliquota), vFCP: money(icms.fcpValor) }
      : {},
    st: {
      modBCST: icms.stModalidadeCalculo || "4",
      pMVAST: optional(icms.stMva, rate),
      pRedBCST: optional(icms.stReducaoBase, rate),
      vBCST: money(icms.stBaseValor),
      pICMSST: rate(icms.stAliquota),
      vICMSST: money(icms.stValor),
      ...(icms.stFcpValor && {
        vBCFCPST: money(icms.stBaseValor),
        pFCPST: rate(icms.stFcpAliquota),
        vFCPST: money(icms.stFcpValor),
      }),
    },
    withheld: icms.stRetidoBaseValor
      ? { vBCSTRet: money(icms.stRetidoBaseValor), pST: rate(icms.stAliquota), vICMSSTRet: money(icms.stRetidoValor) }
      : {},
  };
}

/** ICMS of companies under the Simples. */
function simplesIcms(icms: Icms, orig: string, cst: string): XmlObject {
  const { own, st, withheld } = icmsParts(icms);
  const credit = { pCredSN: rate(icms.creditoAliquota), vCredICMSSN: money(icms.creditoValor) };
  const head = { orig, CSOSN: cst };
  if (cst === "101") return { ICMSSN101: { ...head, ...credit } };
  if (["102", "103", "300", "400"].includes(cst)) return { ICMSSN102: head };
  if (cst === "201") return { ICMSSN201: { ...head, ...st, ...credit } };
  if (cst === "202" || cst === "203") return { ICMSSN202: { ...head, ...st } };
  if (cst === "500") return { ICMSSN500: { ...head, ...withheld } };
  return {
    ICMSSN900: { ...head, ...(icms.baseValor && own), ...(icms.stBaseValor && st), ...(icms.creditoValor && credit) },
  };
}

/** ICMS of fuels taxed once in the chain, in reais per unit, without amounts withheld for others. */
function fuelIcms(icms: Icms, orig: string, cst: string): XmlObject {
  const head = { orig, CST: cst };
  const fuel = (suffix: string) => ({
    [`qBCMono${suffix}`]: upTo(icms.monofasicoQuantidade, 4),
    [`adRemICMS${suffix}`]: rate(icms.monofasicoAliquota),
    [`vICMSMono${suffix}`]: money(icms.monofasicoValor),
  });
  if (cst === "02") return { ICMS02: { ...head, ...fuel("") } };
  if (cst === "61") return { ICMS61: { ...head, ...fuel("Ret") } };
  if (cst === "15") {
    const none = {
      qBCMonoReten: upTo(icms.monofasicoQuantidade, 4),
      adRemICMSReten: rate(0),
      vICMSMonoReten: money(0),
    };
    return { ICMS15: { ...head, ...fuel(""), ...none } };
  }
  const { vICMSMono: due, ...amounts } = fuel("");
  return {
    ICMS53: { ...head, ...amounts, vICMSMonoOp: due, pDif: rate(100), vICMSMonoDif: due, vICMSMono: money(0) },
  };
}

/** Elements for deferred ICMS, of which a part is paid later. */
function deferredIcms(icms: Icms) {
  const { modBC, pRedBC, vBC, pICMS, vICMS } = icmsParts(icms).own;
  return {
    modBC,
    pRedBC,
    vBC,
    pICMS,
    vICMSOp: money(sum([icms.valor, icms.diferimentoValor])),
    pDif: rate(icms.diferimentoPercentual),
    vICMSDif: money(icms.diferimentoValor),
    vICMS,
  };
}

/** Fuels, whose ICMS is paid once for the whole chain. */
export const isTaxedOnce = (cst = ""): boolean => ["02", "15", "53", "61"].includes(cst);

function icms({ icms: tax = {} }: ImpostosJson, isSimples: boolean): XmlObject {
  const { origem: orig = "0", cst = isSimples ? "102" : "00" } = tax;
  if (cst.length === 3) return simplesIcms(tax, orig, cst);
  if (isTaxedOnce(cst)) return fuelIcms(tax, orig, cst);
  const { own, fcp, st, withheld } = icmsParts(tax);
  const relief = tax.desoneracaoValor
    ? { vICMSDeson: money(tax.desoneracaoValor), motDesICMS: tax.desoneracaoMotivo || "9" }
    : {};
  const head = { orig, CST: cst };
  const whole = { ...own, pRedBC: undefined };
  const reduced = { ...own, pRedBC: rate(tax.reducaoBase) };
  switch (cst) {
    case "00":
      return { ICMS00: { ...head, ...whole, ...fcp, vBCFCP: undefined } };
    case "10":
      return { ICMS10: { ...head, ...whole, ...fcp, ...st } };
    case "20":
      return { ICMS20: { ...head, ...reduced, ...fcp, ...relief } };
    case "30":
      return { ICMS30: { ...head, ...st, ...relief } };
    case "40":
    case "41":
    case "50":
      return { ICMS40: { ...head, ...relief } };
    case "51":
      return { ICMS51: { ...head, ...deferredIcms(tax), ...fcp } };
    case "60":
      return { ICMS60: { ...head, ...withheld } };
    case "70":
      return { ICMS70: { ...head, ...reduced, ...fcp, ...st, ...relief } };
    default:
      return { ICMS90: { ...head, ...(tax.baseValor && { ...own, ...fcp }), ...(tax.stBaseValor && st), ...relief } };
  }
}

/** Totals of fuels taxed once in the chain: owed by the issuer, and charged before. */
function fuelTotals(taxes: ImpostosJson[]): XmlObject {
  const sums = (codes: string[]) => {
    const rows = taxes.flatMap(({ icms }) => (icms && codes.includes(icms.cst ?? "") ? icms : []));
    const quantity = rows.reduce((total, row) => total + Number(row.monofasicoQuantidade ?? 0), 0);
    return [optional(quantity), quantity ? money(sum(rows.map(({ monofasicoValor }) => monofasicoValor))) : undefined];
  };
  const [[qBCMono, vICMSMono], [qBCMonoRet, vICMSMonoRet]] = [sums(["02", "15"]), sums(["61"])];
  return { qBCMono, vICMSMono, qBCMonoRet, vICMSMonoRet };
}

/** PIS or COFINS, which have the same elements with different names. */
function contribution(
  name: "PIS" | "COFINS",
  { cst = "99", baseValor, aliquota, valor }: NonNullable<ImpostosJson["pis"]> = {},
): XmlObject {
  const amounts = { vBC: money(baseValor), [`p${name}`]: rate(aliquota), [`v${name}`]: money(valor) };
  if (cst === "01" || cst === "02") return { [`${name}Aliq`]: { CST: cst, ...amounts } };
  if (["04", "05", "06", "07", "08", "09"].includes(cst)) return { [`${name}NT`]: { CST: cst } };
  return { [`${name}Outr`]: { CST: cst, ...amounts } };
}

const ipi = ({ ipi }: ImpostosJson): Xml => {
  if (!ipi?.cst) return undefined;
  const { cst, codigoEnquadramento, baseValor, aliquota, valor } = ipi;
  const isTaxed = ["00", "49", "50", "99"].includes(cst);
  return {
    cEnq: codigoEnquadramento || "999",
    ...(isTaxed
      ? { IPITrib: { CST: cst, vBC: money(baseValor), pIPI: rate(aliquota), vIPI: money(valor) } }
      : { IPINT: { CST: cst } }),
  };
};

const share = ({ icms }: ImpostosJson): Xml =>
  icms?.interestadualBaseValor
    ? {
        vBCUFDest: money(icms.interestadualBaseValor),
        vBCFCPUFDest: money(icms.interestadualBaseValor),
        pFCPUFDest: rate(icms.interestadualFcpAliquota),
        pICMSUFDest: rate(icms.interestadualAliquotaDestino),
        pICMSInter: money(icms.interestadualAliquota),
        pICMSInterPart: "100.0000",
        vFCPUFDest: money(icms.interestadualFcpValor),
        vICMSUFDest: money(icms.interestadualValorDestino),
        vICMSUFRemet: money(icms.interestadualValorOrigem),
      }
    : undefined;

type ReformTax = NonNullable<NonNullable<ImpostosJson["ibsCbs"]>["cbs"]>;

const reformTax = (
  name: "IBSUF" | "IBSMun" | "CBS",
  base: Decimal,
  { aliquota, aliquotaProporcional, valor, diferimento, devolucaoTributos, reducao }: ReformTax = {},
): XmlObject => ({
  // The layout allows only percentages, so convert an amount per unit.
  [`p${name}`]: rate(Number(aliquotaProporcional) ? (Number(valor) / Number(base)) * 100 : aliquota),
  gDif: diferimento?.percentual ? { pDif: rate(diferimento.percentual), vDif: money(diferimento.valor) } : undefined,
  gDevTrib: devolucaoTributos?.valor ? { vDevTrib: money(devolucaoTributos.valor) } : undefined,
  gRed: reducao?.percentual
    ? { pRedAliq: rate(reducao.percentual), pAliqEfet: rate(reducao.percentualEfetivo) }
    : undefined,
  [`v${name}`]: money(valor),
});

/** IBS and CBS of fuels taxed once in the chain: owed with this note, or paid before. */
function fuelReform({ ibsUf, ibsMunicipio, cbs, monofasia }: ImpostoIbsCbsJson, quantity: Decimal): Xml {
  const { monofasiaPadrao: due, monofasiaRet: paid } = monofasia ?? {};
  const ibs = rate(Number(ibsUf?.aliquotaProporcional ?? 0) + Number(ibsMunicipio?.aliquotaProporcional ?? 0));
  return {
    gMonoPadrao: due && {
      qBCMono: upTo(quantity, 4),
      adRemIBS: ibs,
      adRemCBS: rate(cbs?.aliquotaProporcional),
      vIBSMono: money(due.valorIbs),
      vCBSMono: money(due.valorCbs),
    },
    gMonoRet: paid && {
      qBCMonoRet: upTo(quantity, 4),
      adRemIBSRet: ibs,
      vIBSMonoRet: money(paid.valorIbs),
      adRemCBSRet: rate(cbs?.aliquotaProporcional),
      vCBSMonoRet: money(paid.valorCbs),
    },
    vTotIBSMonoItem: money(due?.valorIbs),
    vTotCBSMonoItem: money(due?.valorCbs),
  };
}

function reform({ ibsCbs }: ImpostosJson, quantity: Decimal): Xml {
  if (!ibsCbs?.cst) return undefined;
  const { cst, cClassTrib, baseValor, ibsUf, ibsMunicipio, cbs, valorIbs, estornoCredito } = ibsCbs;
  const credit = (of?: ImpostoIbsCbsJson["credPresIbs"]) =>
    of?.valor ? { pCredPres: rate(of.percentual), vCredPres: money(of.valor) } : undefined;
  return {
    CST: cst,
    cClassTrib,
    gIBSCBS: baseValor
      ? {
          vBC: money(baseValor),
          gIBSUF: reformTax("IBSUF", baseValor, ibsUf),
          gIBSMun: reformTax("IBSMun", baseValor, ibsMunicipio),
          vIBS: money(valorIbs),
          gCBS: reformTax("CBS", baseValor, cbs),
        }
      : undefined,
    gIBSCBSMono: ibsCbs.monofasia ? fuelReform(ibsCbs, quantity) : undefined,
    gEstornoCred:
      estornoCredito?.valorCbs || estornoCredito?.valorIbs
        ? { vIBSEstCred: money(estornoCredito.valorIbs), vCBSEstCred: money(estornoCredito.valorCbs) }
        : undefined,
    gCredPresOper: ibsCbs.creditoPresumidoCodigo
      ? {
          vBCCredPres: money(baseValor),
          cCredPres: ibsCbs.creditoPresumidoCodigo,
          gIBSCredPres: credit(ibsCbs.credPresIbs),
          gCBSCredPres: credit(ibsCbs.credPresCbs),
        }
      : undefined,
  };
}

const selective = ({ is }: ImpostosJson): Xml =>
  is?.cstIs
    ? {
        CSTIS: is.cstIs,
        cClassTribIS: is.cClassTribIs,
        vBCIS: money(is.baseValor),
        pIS: rate(is.aliquota),
        pISEspec: optional(is.aliquotaEspecifica, rate),
        ...(is.unidadeTributaria && { uTrib: text(is.unidadeTributaria, 6), qTrib: upTo(is.quantidadeTributada, 4) }),
        vIS: money(is.valor),
      }
    : undefined;

export const taxBurden = ({ aliquotasNacionais: burden }: ImpostosJson = {}): number =>
  sum([burden?.tributoFederal, burden?.tributoEstadual, burden?.tributoMunicipal]);

/** What bottled gas is made of, from petroleum unless its purchase says otherwise, and what a kilo costs without ICMS. */
function bottledGas(item: NfeProdutoJson) {
  const { codigoAnp, composicaoGlp, subtotal, quantidade, quantidadeTrib, impostos } = item;
  if (codigoAnp !== BOTTLED_GAS) return undefined;
  const { petroleo, gasNacional, gasImportado } = composicaoGlp ?? { petroleo: 100 };
  return {
    pGLP: optional(petroleo, rate),
    pGNn: optional(gasNacional, rate),
    pGNi: optional(gasImportado, rate),
    vPart: money(
      (Number(subtotal) - Number(impostos?.icms?.monofasicoValor ?? 0)) / Number(quantidadeTrib || quantidade),
    ),
  };
}

/** Meter readings of a fuel pump. The authority accepts them only complete, with the numbers of nozzle and tank. */
function totaliser({
  encerrante: { numBico = "", numBomba = "", numTanque = "", inicial, final } = {},
}: NfeProdutoJson): Xml {
  const [nozzle, pump, tank] = [numBico, numBomba, numTanque].map((number) => /^0*(\d{1,3})$/.exec(number)?.[1]);
  if (!nozzle || !tank || !(Number(final) > 0)) return undefined;
  return {
    nBico: nozzle,
    nBomba: pump,
    nTanque: tank,
    vEncIni: Number(inicial ?? 0).toFixed(3),
    vEncFin: Number(final).toFixed(3),
  };
}

/** From which states a fuel comes: the issuer's own, unless its purchase says otherwise. */
const origins = ({ origensCombustivel = [] }: NfeProdutoJson, own: string) =>
  (origensCombustivel.length ? origensCombustivel : [{ uf: own, percentual: 100 }]).map(
    ({ importado, uf, percentual }: OrigemCombustivelJson) => ({
      indImport: importado ? "1" : "0",
      cUFOrig: uf,
      pOrig: rate(percentual),
    }),
  );

interface ItemTerms {
  /** The note has the groups of IBS and CBS. */
  isReformed: boolean;
  isConsumerNote: boolean;
  isSimples: boolean;
  /** State of consumption. */
  uf: string;
  /** Day of issue. */
  date: Day;
  /** The issuer's state, if the goods are sold on: then a fuel says from where it comes. */
  soldOnFrom?: string;
}

/** What an item adds to the total that the new taxes have a place in. They come on top of the price, and were only shown in the trial year. */
function partOfTotal({ impostos = {}, ...item }: NfeProdutoJson, date: Day): number {
  const { icms, ipi, is, ibsCbs } = impostos;
  const onTop = date >= PIS_COFINS_END ? [ibsCbs?.valorIbs, ibsCbs?.cbs?.valor, is?.valor] : [];
  const price = [item.total, item.valorFrete, item.valorSeguro, item.valorOutrasDespesas];
  const less = toCents(item.descontoRateado) + toCents(icms?.desoneracaoValor);
  return sum([...price, icms?.stValor, icms?.stFcpValor, ipi?.valor, ...onTop, -fromCents(less)]);
}

function item(produto: NfeProdutoJson, index: number, terms: ItemTerms): Xml {
  const { isConsumerNote, isSimples, uf, date, soldOnFrom } = terms;
  const { impostos = {}, total = 0 } = produto;
  const un = text(produto.un, 6) ?? "UN";
  const taxable = text(produto.unTrib, 6) ?? un;
  const hasOwnUnit = taxable !== un && Number(produto.quantidadeTrib) > 0;
  const { quantidade, valorUnitario } = statedAmounts(produto);
  const ean = /^(\d{8}|\d{12,14})$/.test(produto.codigoEan ?? "") ? produto.codigoEan : "SEM GTIN";
  return {
    "@nItem": index + 1,
    prod: {
      cProd: text(produto.codigo) ?? String(index + 1),
      cEAN: ean,
      xProd: isConsumerNote && index === 0 ? TEST_ITEM : text(produto.produtoNomeNfe || produto.produtoNome, 120),
      NCM: produto.ncm || "00000000",
      CEST: digits(produto.codigoCest),
      CFOP: produto.cfop,
      uCom: un,
      qCom: upTo(quantidade, 4),
      vUnCom: upTo(valorUnitario, 10),
      vProd: money(total),
      cEANTrib: ean,
      uTrib: hasOwnUnit ? taxable : un,
      qTrib: upTo(hasOwnUnit ? produto.quantidadeTrib : quantidade, 4),
      vUnTrib: upTo(hasOwnUnit ? Number(total) / Number(produto.quantidadeTrib) : valorUnitario, 10),
      vFrete: optional(produto.valorFrete),
      vSeg: optional(produto.valorSeguro),
      vDesc: optional(produto.descontoRateado),
      vOutro: optional(produto.valorOutrasDespesas),
      indTot: "1",
      xPed: text(produto.pedidoCompra, 15),
      nItemPed: produto.pedidoCompraItem || undefined,
      rastro: (produto.rastro ?? []).map(({ lote, quantidade, fabricacao, validade }) => ({
        nLote: text(lote, 20),
        qLote: upTo(quantidade, 3),
        dFab: fabricacao?.slice(0, 10),
        dVal: validade?.slice(0, 10),
      })),
      med: produto.cprodAnvisa
        ? {
            cProdANVISA: onlyCpfCnpj(produto.cprodAnvisa),
            xMotivoIsencao: text(produto.motivoIsencaoAnvisa, 255),
            vPMC: money(produto.vpmc),
          }
        : undefined,
      comb:
        /^\d{9}$/.test(produto.codigoAnp ?? "") && !produto.cprodAnvisa
          ? {
              cProdANP: produto.codigoAnp,
              descANP: text(fuelName(produto.codigoAnp!) ?? produto.produtoNomeNfe, 95),
              ...bottledGas(produto),
              UFCons: uf,
              encerrante: totaliser(produto),
              pBio: optional(
                fuelsOn(date).find(({ codigo }) => codigo === produto.codigoAnp)?.percentualBiodiesel,
                rate,
              ),
              origComb: soldOnFrom && isTaxedOnce(impostos.icms?.cst) ? origins(produto, soldOnFrom) : undefined,
            }
          : undefined,
    },
    imposto: {
      vTotTrib: optional(taxBurden(impostos)),
      ICMS: icms(impostos, isSimples),
      IPI: isConsumerNote ? undefined : ipi(impostos),
      PIS: contribution("PIS", impostos.pis),
      COFINS: contribution("COFINS", impostos.cofins),
      ICMSUFDest: share(impostos),
      IS: selective(impostos),
      IBSCBS: reform(impostos, produto.quantidade),
    },
    infAdProd: text(produto.obs, 500),
    vItem: terms.isReformed ? money(partOfTotal(produto, date)) : undefined,
  };
}

type Totals = NonNullable<NonNullable<NfeJson["totais"]>["ibsCbsTotal"]>;

/** Totals of IBS and CBS; fuels have their own. */
function reformTotals({ valorBase, ibs, cbs, monofasia: fuel, estornoCredito: credit }: Totals, taxes: ImpostosJson[]) {
  const has = (part: object = {}) => Object.values(part).some((value) => Number(value));
  const of = (name: "ibsUf" | "ibsMunicipio" | "cbs", part?: "diferimento" | "devolucaoTributos") =>
    money(
      sum(
        taxes.map(({ ibsCbs }) =>
          ibsCbs?.monofasia ? 0 : part ? ibsCbs?.[name]?.[part]?.valor : ibsCbs?.[name]?.valor,
        ),
      ),
    );
  const state = { vDif: of("ibsUf", "diferimento"), vDevTrib: of("ibsUf", "devolucaoTributos"), vIBSUF: of("ibsUf") };
  const city = {
    vDif: of("ibsMunicipio", "diferimento"),
    vDevTrib: of("ibsMunicipio", "devolucaoTributos"),
    vIBSMun: of("ibsMunicipio"),
  };
  return {
    vBCIBSCBS: money(valorBase),
    gIBS: {
      gIBSUF: state,
      gIBSMun: city,
      vIBS: money(sum(taxes.map(({ ibsCbs }) => (ibsCbs?.monofasia ? 0 : ibsCbs?.valorIbs)))),
      vCredPres: money(ibs?.creditoPresumido?.valorIbs),
      vCredPresCondSus: "0.00",
    },
    gCBS: {
      vDif: of("cbs", "diferimento"),
      vDevTrib: of("cbs", "devolucaoTributos"),
      vCBS: of("cbs"),
      vCredPres: money(cbs?.creditoPresumido?.valorCbs),
      vCredPresCondSus: "0.00",
    },
    gMono:
      has(fuel?.ibs) || has(fuel?.cbs)
        ? {
            vIBSMono: money(fuel?.ibs?.valor),
            vCBSMono: money(fuel?.cbs?.valor),
            vIBSMonoReten: "0.00",
            vCBSMonoReten: "0.00",
            vIBSMonoRet: money(fuel?.ibs?.valorRet),
            vCBSMonoRet: money(fuel?.cbs?.valorRet),
          }
        : undefined,
    gEstornoCred: has(credit)
      ? { vIBSEstCred: money(credit?.valorIbs), vCBSEstCred: money(credit?.valorCbs) }
      : undefined,
  };
}

const isReformed = (taxes: readonly ImpostosJson[]): boolean => taxes.some(({ ibsCbs }) => ibsCbs?.cst);

function totals(note: NfeJson, taxes: ImpostosJson[]): Xml {
  const day = dayOf(note.dataHoraEmissao!);
  const of = (read: (taxes: ImpostosJson) => Decimal) => money(sum(taxes.map(read)));
  const { totais } = note;
  return {
    ICMSTot: {
      vBC: money(note.valorIcmsBc),
      vICMS: money(note.valorIcms),
      vICMSDeson: money(note.valorIcmsDesoneracao),
      vFCPUFDest: optional(note.valorIcmsIntereFcp),
      vICMSUFDest: optional(note.valorIcmsIntereDestino),
      vICMSUFRemet: optional(note.valorIcmsIntereOrigem),
      vFCP: of(({ icms }) => (icms?.cst === "900" ? 0 : icms?.fcpValor)),
      vBCST: money(note.valorIcmsStBc),
      vST: money(note.valorIcmsSt),
      vFCPST: of(({ icms }) => icms?.stFcpValor),
      vFCPSTRet: "0.00",
      ...fuelTotals(taxes),
      vProd: money(note.subtotal),
      vFrete: money(note.totalFrete),
      vSeg: money(note.totalSeguro),
      vDesc: money(note.totalDesconto),
      vII: "0.00",
      vIPI: money(note.valorIpi),
      vIPIDevol: "0.00",
      vPIS: money(note.valorPis),
      vCOFINS: money(note.valorCofins),
      vOutro: money(note.totalOutrasDespesas),
      vNF: money(note.total),
      vTotTrib: optional(note.totalTributos),
    },
    ISTot: totais?.is?.valor ? { vIS: money(totais.is.valor) } : undefined,
    IBSCBSTot: isReformed(taxes) ? reformTotals(totais?.ibsCbsTotal ?? {}, taxes) : undefined,
    // The law's schema has no total of 0, as of gifts that come back.
    vNFTot: isReformed(taxes) ? optional(sum((note.produtos ?? []).map((one) => partOfTotal(one, day)))) : undefined,
  };
}

function payments(note: NfeJson): Xml {
  const { pagamentos = [], finalidadeEmissao = "nor", troco } = note;
  // Notes without payment, such as returns and adjustments.
  if (finalidadeEmissao !== "nor" && finalidadeEmissao !== "com") return { detPag: { tPag: "90", vPag: "0.00" } };
  if (!pagamentos.length) {
    const isLater = Boolean(note.duplicatas?.length);
    return { detPag: isLater ? { indPag: "1", tPag: "15", vPag: money(note.total) } : { tPag: "90", vPag: "0.00" } };
  }
  // Add the unpaid rest as a payment, since payments must cover the total.
  const open = fromCents(toCents(note.total) - toCents(sum(pagamentos.map(({ valor }) => valor))));
  const owed =
    open > 0
      ? [
          note.duplicatas?.length
            ? { indPag: "1", tPag: "15", vPag: money(open) }
            : { indPag: "1", tPag: "99", xPag: "A pagar", vPag: money(open) },
        ]
      : [];
  const paid = pagamentos.map(({ tipoPagamento, formaPagamentoNome, valor, adquirenteCnpj, autorizacao }) => {
    const { noteCode: code, paidLater } = paymentTypeFacts(tipoPagamento);
    const isCard = code === "03" || code === "04" || code === "17";
    return {
      indPag: paidLater && (code !== "02" || note.duplicatas?.length) ? "1" : "0",
      tPag: code,
      xPag: code === "99" ? (text(formaPagamentoNome) ?? "Outros") : undefined,
      vPag: money(valor),
      card: isCard
        ? {
            tpIntegra: autorizacao ? "1" : "2",
            CNPJ: autorizacao ? onlyCpfCnpj(adquirenteCnpj) || undefined : undefined,
            cAut: text(autorizacao, 128),
          }
        : undefined,
    };
  });
  return { detPag: [...paid, ...owed], vTroco: optional(troco) };
}

const billing = ({ duplicatas = [], numero }: NfeJson): Xml => {
  if (!duplicatas.length) return undefined;
  const total = money(sum(duplicatas.map(({ valor }) => valor)));
  return {
    fat: { nFat: numero, vOrig: total, vDesc: "0.00", vLiq: total },
    // The layout numbers instalments from 001.
    dup: duplicatas.map(({ valor, vencimento }, index) => ({
      nDup: String(index + 1).padStart(3, "0"),
      dVenc: vencimento && localTime(vencimento).slice(0, 10),
      vDup: money(valor),
    })),
  };
};

/** Destination code: within the state, another state, or abroad. */
const reachOf = (note: NfeJson, issuer: Issuer) => {
  const uf = destinationOf(note);
  return uf === "EX" ? "3" : uf && uf !== (note.localRetirada?.uf || issuer.uf) ? "2" : "1";
};

/** The signed element in canonical form. Number, series, key and time of issue must be set before. */
const codeOf = (list: readonly { value: string; code: string }[], value?: string) =>
  list.find((entry) => entry.value === value)?.code ?? list[0].code;

/** Such a consumer's note must name him, his address and a carrier. */
const isBroughtHome = ({ tipo, presenca, pessoa }: NfeJson): boolean =>
  noteKind(tipo).isConsumerNote && presenca === BROUGHT_HOME && Boolean(pessoa?.cpfCnpj) && isWhole(homeOf(pessoa!));

/** Goods leave with their note at the earliest, though the time that somebody typed for it has passed meanwhile. */
const movedAt = ({ tipoOperacao, dataHoraSaida = "", dataHoraEmissao = "" }: NfeJson): string =>
  tipoOperacao !== "e" && Date.parse(dataHoraSaida) < Date.parse(dataHoraEmissao) ? dataHoraEmissao : dataHoraSaida;

/** Header: number, series, purpose and place of issue. */
function identification(note: NfeJson, issuer: Issuer): XmlObject {
  const { chave = "", pessoa = {} } = note;
  const { isConsumerNote, model } = noteKind(note.tipo);
  const isOffline = note.formaEmissao === "6" || note.formaEmissao === "9";
  const presence = isConsumerNote ? (isBroughtHome(note) ? BROUGHT_HOME : "1") : note.presenca || "9";
  return {
    cUF: chave.slice(0, 2),
    cNF: chave.slice(35, 43),
    natOp: text(note.naturezaOperacao) ?? "VENDA",
    mod: model,
    serie: note.serie ?? 0,
    nNF: note.numero,
    dhEmi: localTime(note.dataHoraEmissao!),
    dhSaiEnt: !isConsumerNote && note.dataHoraSaida ? localTime(movedAt(note)) : undefined,
    tpNF: note.tipoOperacao === "e" ? "0" : "1",
    idDest: reachOf(note, issuer),
    cMunFG: issuer.cidadeCodigo,
    tpImp: isConsumerNote ? "4" : "1",
    tpEmis: note.formaEmissao || "1",
    cDV: chave.slice(43),
    tpAmb: "2",
    // The authority counts only what was bought or consigned as a return.
    finNFe: codeOf(purposes, note.finalidadeEmissao === "dev" && isOnlySentBack(note) ? "nor" : note.finalidadeEmissao),
    tpNFDebito: note.finalidadeEmissao === "deb" ? note.tipoNotaDebito : undefined,
    tpNFCredito: note.finalidadeEmissao === "cred" ? note.tipoNotaCredito : undefined,
    indFinal: isConsumerNote || !pessoa.revenda ? "1" : "0",
    indPres: presence,
    indIntermed: presence === "1" ? undefined : note.intermediador ? "1" : "0",
    procEmi: "0",
    verProc: PROGRAM,
    dhCont: isOffline && note.contingenciaDataHora ? localTime(note.contingenciaDataHora) : undefined,
    xJust: isOffline ? text(note.contingenciaMotivo, 256) : undefined,
    NFref: (note.referencias ?? []).map((reference) => ({ refNFe: reference.chave })),
    gPagAntecipado: note.pagAntecipadoRefs?.length ? { refNFe: note.pagAntecipadoRefs } : undefined,
  };
}

const issuerOf = (issuer: Issuer): XmlObject => ({
  ...documentElement(issuer.cnpj),
  xNome: text(issuer.nome),
  xFant: text(issuer.fantasia),
  enderEmit: address(issuer, issuer.telefone),
  IE: issuer.ie,
  IM: issuer.im && issuer.cnae ? issuer.im : undefined,
  CNAE: issuer.im && issuer.cnae ? digits(issuer.cnae) : undefined,
  CRT: crtOf(issuer.regime),
});

/** Consumers take their goods along, or the shop's own people bring them, unless the sale says who does. */
function freightMode(note: NfeJson): string {
  const code = codeOf(modFreteOpcoes, note.transpModFrete);
  if (isBroughtHome(note)) return code === "9" ? "3" : code;
  return noteKind(note.tipo).isConsumerNote ? "9" : code;
}

/** Transport: carrier, vehicle and packages. */
const carriage = (note: NfeJson, issuer: Issuer): XmlObject => ({
  modFrete: freightMode(note),
  transporta: note.transpNome
    ? {
        ...documentElement(note.transpCpfCnpj),
        xNome: text(note.transpNome),
        IE: registrationOf(note.transpIe),
        xEnder: text(note.transpEndereco),
        xMun: text(note.transpMunicipio),
        UF: note.transpUf,
      }
    : isBroughtHome(note)
      ? { ...documentElement(issuer.cnpj), xNome: text(issuer.nome), IE: issuer.ie, UF: issuer.uf }
      : undefined,
  veicTransp: note.transpVeicPlaca
    ? { placa: onlyCpfCnpj(note.transpVeicPlaca), UF: note.transpVeicUf, RNTC: text(note.transpVeicRntc, 20) }
    : undefined,
  vol: (note.volumes ?? []).map((volume) => ({
    qVol: volume.quantidade || undefined,
    esp: text(volume.especie),
    marca: text(volume.marca),
    nVol: text(volume.numeracaoVolumes),
    pesoL: optional(volume.pesoLiquido, weight),
    pesoB: optional(volume.pesoBruto, weight),
  })),
});

export function noteElement(note: NfeJson, issuer: Issuer): string {
  const { chave = "", produtos = [], pessoa = {}, compra } = note;
  const { isConsumerNote } = noteKind(note.tipo);
  const taxes = produtos.map(({ impostos = {} }) => impostos);
  const terms: ItemTerms = {
    isConsumerNote,
    isSimples: issuer.regime !== "NORMAL",
    uf: destinationOf(note) || issuer.uf,
    date: dayOf(note.dataHoraEmissao!),
    isReformed: isReformed(taxes),
    soldOnFrom: !isConsumerNote && note.pessoa?.revenda ? note.chave?.slice(0, 2) : undefined,
  };
  return writeXml("infNFe", {
    "@xmlns": NAMESPACE,
    "@Id": `NFe${chave}`,
    "@versao": VERSION,
    ide: identification(note, issuer),
    emit: issuerOf(issuer),
    dest: recipient(pessoa, isConsumerNote),
    retirada: place(note.localRetirada),
    entrega: place(note.localEntrega),
    det: produtos.map((produto, index) => item(produto, index, terms)),
    total: totals(note, taxes),
    transp: carriage(note, issuer),
    cobr: isConsumerNote ? undefined : billing(note),
    pag: payments(note),
    infIntermed: note.intermediador && {
      CNPJ: note.intermediador.cnpj,
      idCadIntTran: text(note.intermediador.conta),
    },
    infAdic: { infCpl: text([...(note.informacoesFiscais ?? []), note.obs].join(" "), 5000) },
    compra: compra && { xNEmp: text(compra.notaEmpenho, 22), xPed: text(compra.pedido), xCont: text(compra.contrato) },
  });
}

/** Extracts the signed element from a document. */
export function signedPart(xml: string, name: string): string {
  const found = new RegExp(`<${name}[ >][^]*?</${name}>`).exec(xml)?.[0] ?? "";
  return found.includes(" xmlns=") && found.indexOf(" xmlns=") < found.indexOf(">")
    ? found
    : found.replace(`<${name}`, `<${name} xmlns="${NAMESPACE}"`);
}
