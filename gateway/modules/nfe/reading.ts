/** Reads the XML of a note into a record. */
import type { ImpostosJson, NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import { hasKeyForm } from "../../../src/core/brazil/accessKey.ts";
import { formatCep } from "../../../src/core/format/text.ts";
import { round } from "../../../src/core/money/money.ts";
import { modFreteOpcoes, purposes } from "../../../src/modules/nfe/shared/codes.ts";
import { unitsText } from "../../../src/modules/nfe/shared/units.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { allAt, at, numberAt, readXml, textAt, type XmlRead } from "../../core/xml.ts";

/**
 * Turns the XML of an authorised note into the app's own JSON record, along with its issuer,
 * recipient and model. readNote first checks the key and the authorisation, then maps the header,
 * totals and lists, handing each item to itemOf, which in turn uses taxesOf and fuelOf; partyOf
 * serves both parties. Values are copied as the XML states them, and hardly anything is
 * calculated. Nothing is stored here: the caller receives plain objects, with new ids for items
 * and rows.
 */
const instant = (text: string) => (text && !Number.isNaN(Date.parse(text)) ? new Date(text).toISOString() : undefined);
/**
 * Days without a time are set to local noon so that the change to UTC keeps the date. At UTC-3,
 * 2024-05-10 becomes 2024-05-10T15:00Z, whereas a bare date is parsed as midnight UTC and would
 * show as the 9th there. An empty day gives undefined.
 */
const noon = (day: string) => instant(day && `${day.slice(0, 10)}T12:00:00`);

/**
 * The address argument names the child element that holds the address, as it differs between
 * issuer and recipient while the fields inside are alike.
 */
function partyOf(node: XmlRead, address: string): NfePessoaJson {
  const place = at(node, address);
  // Also decides contribuinte where indIEDest is absent, as it is for an issuer: with an IE the
  // value is 1, without one it is 9.
  const ie = textAt(node, "IE");
  return {
    nome: textAt(node, "xNome").slice(0, 60),
    cpfCnpj: textAt(node, "CNPJ") || textAt(node, "CPF"),
    ie,
    contribuinte: textAt(node, "indIEDest") || (ie ? "1" : "9"),
    endCep: formatCep(textAt(place, "CEP")).replace("-", ""),
    endEndereco: textAt(place, "xLgr").slice(0, 60),
    endNumero: textAt(place, "nro"),
    endBairro: textAt(place, "xBairro").slice(0, 60),
    endCidade: textAt(place, "xMun"),
    endCidadeCod: textAt(place, "cMun"),
    endUf: textAt(place, "UF"),
    telefone: textAt(place, "fone"),
    email: textAt(node, "email"),
  };
}

/** The group of elements inside a tax, whose name depends on the tax situation. */
const inner = (node: XmlRead): XmlRead =>
  typeof node === "object" && !Array.isArray(node)
    ? Object.values(node).find((value) => typeof value === "object")
    : undefined;

/**
 * Takes the taxes over as the XML states them, without recalculating. The manual mark matters to
 * withRatesOf, which leaves items without it unchanged. The is and ibsCbs groups are added only if
 * their situation code is present, so a note without these taxes gets no empty groups.
 */
function taxesOf(node: XmlRead): ImpostosJson {
  // The element under ICMS is named after the tax situation, such as ICMS00 or ICMSSN102, so it is
  // found by being the first nested object. Its code is in CST or, for Simples Nacional, in CSOSN.
  const icms = inner(at(node, "ICMS"));
  // Either the taxed group or the untaxed one is present; the latter brings a CST but no amounts.
  const ipi = at(node, "IPI.IPITrib") ?? at(node, "IPI.IPINT");
  const [pis, cofins] = [inner(at(node, "PIS")), inner(at(node, "COFINS"))];
  const reform = at(node, "IBSCBS.gIBSCBS");
  return {
    manual: true,
    icms: {
      origem: textAt(icms, "orig"),
      cst: textAt(icms, "CST") || textAt(icms, "CSOSN"),
      reducaoBase: numberAt(icms, "pRedBC"),
      baseValor: numberAt(icms, "vBC"),
      aliquota: numberAt(icms, "pICMS"),
      valor: numberAt(icms, "vICMS"),
      fcpAliquota: numberAt(icms, "pFCP"),
      fcpValor: numberAt(icms, "vFCP"),
      stMva: numberAt(icms, "pMVAST"),
      stReducaoBase: numberAt(icms, "pRedBCST"),
      stBaseValor: numberAt(icms, "vBCST"),
      stAliquota: numberAt(icms, "pICMSST"),
      stValor: numberAt(icms, "vICMSST"),
      stFcpAliquota: numberAt(icms, "pFCPST"),
      stFcpValor: numberAt(icms, "vFCPST"),
      creditoAliquota: numberAt(icms, "pCredSN"),
      creditoValor: numberAt(icms, "vCredICMSSN"),
    },
    ipi: {
      cst: textAt(ipi, "CST"),
      baseValor: numberAt(ipi, "vBC"),
      aliquota: numberAt(ipi, "pIPI"),
      valor: numberAt(ipi, "vIPI"),
    },
    pis: {
      cst: textAt(pis, "CST"),
      baseValor: numberAt(pis, "vBC"),
      aliquota: numberAt(pis, "pPIS"),
      valor: numberAt(pis, "vPIS"),
    },
    cofins: {
      cst: textAt(cofins, "CST"),
      baseValor: numberAt(cofins, "vBC"),
      aliquota: numberAt(cofins, "pCOFINS"),
      valor: numberAt(cofins, "vCOFINS"),
    },
    ...(textAt(node, "IS.CSTIS") && {
      is: {
        cstIs: textAt(node, "IS.CSTIS"),
        cClassTribIs: textAt(node, "IS.cClassTribIS"),
        baseValor: numberAt(node, "IS.vBCIS"),
        aliquota: numberAt(node, "IS.pIS"),
        valor: numberAt(node, "IS.vIS"),
      },
    }),
    ...(textAt(node, "IBSCBS.CST") && {
      ibsCbs: {
        cst: textAt(node, "IBSCBS.CST"),
        cClassTrib: textAt(node, "IBSCBS.cClassTrib"),
        baseValor: numberAt(reform, "vBC"),
        valorIbs: numberAt(reform, "vIBS"),
        ibsUf: { aliquota: numberAt(reform, "gIBSUF.pIBSUF"), valor: numberAt(reform, "gIBSUF.vIBSUF") },
        ibsMunicipio: { aliquota: numberAt(reform, "gIBSMun.pIBSMun"), valor: numberAt(reform, "gIBSMun.vIBSMun") },
        cbs: { aliquota: numberAt(reform, "gCBS.pCBS"), valor: numberAt(reform, "gCBS.vCBS") },
      },
    }),
  };
}

/** Whoever sells a fuel on names it in the same way, says from where it comes, and what bottled gas is made of. */
function fuelOf(fuel: XmlRead): NfeProdutoJson {
  const [petroleo, gasNacional, gasImportado] = ["pGLP", "pGNn", "pGNi"].map((name) => numberAt(fuel, name));
  // The composition is kept only when the three shares make up the whole. Rounding to 4 places
  // absorbs floating-point remainders: 33.3333 + 33.3333 + 33.3334 counts as 100, while 60 + 30 +
  // 0 does not and is left out. An item that is no bottled gas fails this test too.
  const isWhole = round(petroleo + gasNacional + gasImportado, 4) === 100;
  return {
    codigoAnp: textAt(fuel, "cProdANP"),
    origensCombustivel: allAt(fuel, "origComb").map((origin) => ({
      importado: textAt(origin, "indImport") === "1",
      uf: textAt(origin, "cUFOrig"),
      percentual: numberAt(origin, "pOrig"),
    })),
    ...(isWhole && { composicaoGlp: { petroleo, gasNacional, gasImportado } }),
  };
}

/**
 * Most fields come from prod, but the taxes and infAdProd sit beside it, so they are read from the
 * item node itself.
 */
function itemOf(node: XmlRead): NfeProdutoJson {
  const product = at(node, "prod");
  // Products without a bar code carry a text such as SEM GTIN in this element; anything but pure
  // digits becomes empty.
  const gtin = (name: string) => /^\d+$/.exec(textAt(product, name))?.[0] ?? "";
  const total = numberAt(product, "vProd");
  // The XML gives total before the discount, so subtotal is the difference: 100.00 less 10.00
  // gives 90.00. Freight, insurance and other expenses stay in their own fields and are not part
  // of it.
  const discount = numberAt(product, "vDesc");
  return {
    id: newId(),
    codigo: textAt(product, "cProd"),
    codigoEan: gtin("cEAN"),
    produtoNomeNfe: textAt(product, "xProd").slice(0, 120),
    ncm: textAt(product, "NCM"),
    codigoCest: textAt(product, "CEST"),
    cfop: textAt(product, "CFOP"),
    un: textAt(product, "uCom").slice(0, 6),
    quantidade: numberAt(product, "qCom"),
    valorUnitario: numberAt(product, "vUnCom"),
    codigoEanTrib: gtin("cEANTrib"),
    unTribNfe: textAt(product, "uTrib"),
    quantidadeTribNfe: numberAt(product, "qTrib"),
    total,
    subtotal: round(total - discount),
    descontoRateado: discount,
    valorFrete: numberAt(product, "vFrete"),
    valorSeguro: numberAt(product, "vSeg"),
    valorOutrasDespesas: numberAt(product, "vOutro"),
    pedidoCompra: textAt(product, "xPed"),
    rastro: allAt(product, "rastro").map((lot) => ({
      lote: textAt(lot, "nLote"),
      quantidade: numberAt(lot, "qLote"),
      fabricacao: noon(textAt(lot, "dFab")),
      validade: noon(textAt(lot, "dVal")),
    })),
    ...fuelOf(at(product, "comb")),
    cprodAnvisa: textAt(product, "med.cProdANVISA"),
    motivoIsencaoAnvisa: textAt(product, "med.xMotivoIsencao"),
    vpmc: numberAt(product, "med.vPMC"),
    // Factories name a new vehicle in a place of its own.
    obs: [unitsText(allAt(product, "veicProd").map((vehicle) => textAt(vehicle, "chassi"))), textAt(node, "infAdProd")]
      .filter(Boolean)
      .join(". ")
      .slice(0, 500),
    impostos: taxesOf(at(node, "imposto")),
  };
}

/**
 * The note record is filled without its parties or its model, so these travel beside it and the
 * caller decides which party matters.
 */
interface ReadNote {
  note: NfeJson;
  issuer: NfePessoaJson;
  recipient: NfePessoaJson;
  model: string;
}

/** Reads a note; refuses anything but an authorised one. */
export function readNote(xml: string): ReadNote {
  const root = readXml(xml);
  // A bare NFe without the nfeProc wrapper is accepted here but has no protocol, so it fails the
  // authorisation check below with a message that tells the user which file to ask for.
  const document = at(root, "nfeProc.NFe.infNFe") ?? at(root, "NFe.infNFe");
  const protocol = at(root, "nfeProc.protNFe.infProt");
  // The Id attribute is the access key with the prefix NFe, which must go before the form of the
  // key is checked.
  const chave = textAt(document, "@Id").replace(/^NFe/, "");
  if (!document || !hasKeyForm(chave)) throw invalid("O arquivo não é o XML de uma NF-e ou NFC-e.");
  if (textAt(protocol, "cStat") !== "100" && textAt(protocol, "cStat") !== "150")
    throw invalid("O XML não traz a autorização da SEFAZ. Peça ao emitente o arquivo autorizado.");
  // The totals are those of the document, not sums over the items, so they agree with what was
  // authorised.
  const totals = at(document, "total.ICMSTot");
  const money = (name: string) => numberAt(totals, name);
  const items = allAt(document, "det").map(itemOf);
  const reform = at(document, "total.IBSCBSTot");
  // Translates a code of the XML into the app's own value. An unknown code gives undefined,
  // leaving the field unset instead of refusing the note.
  const codeOf = (list: { value: string; code: string }[], code: string) =>
    list.find((entry) => entry.code === code)?.value;
  // Any tpNF other than 0, even a missing one, counts as outgoing. Volumes lose their fraction, so
  // 2.7 becomes 2, and references without a refNFe key are dropped. Long texts are cut to fixed
  // lengths, such as 60 characters for naturezaOperacao and 5000 for obs.
  const note: NfeJson = {
    chave,
    numero: numberAt(document, "ide.nNF"),
    serie: numberAt(document, "ide.serie"),
    naturezaOperacao: textAt(document, "ide.natOp").slice(0, 60),
    tipoOperacao: textAt(document, "ide.tpNF") === "0" ? "e" : "s",
    finalidadeEmissao: codeOf(purposes, textAt(document, "ide.finNFe")),
    tipoAmbiente: textAt(document, "ide.tpAmb"),
    formaEmissao: textAt(document, "ide.tpEmis"),
    dataHoraEmissao: instant(textAt(document, "ide.dhEmi")),
    dataHoraSaida: instant(textAt(document, "ide.dhSaiEnt")),
    protocolo: textAt(protocol, "nProt"),
    dataHoraAutorizacao: instant(textAt(protocol, "dhRecbto")),
    produtos: items,
    duplicatas: allAt(document, "cobr.dup").map((row) => ({
      id: newId(),
      numero: textAt(row, "nDup"),
      vencimento: noon(textAt(row, "dVenc")),
      valor: numberAt(row, "vDup"),
    })),
    volumes: allAt(document, "transp.vol").map((row) => ({
      id: newId(),
      quantidade: Math.trunc(numberAt(row, "qVol")),
      especie: textAt(row, "esp"),
      marca: textAt(row, "marca"),
      pesoLiquido: numberAt(row, "pesoL"),
      pesoBruto: numberAt(row, "pesoB"),
    })),
    referencias: allAt(document, "ide.NFref").flatMap((row) =>
      textAt(row, "refNFe") ? [{ id: newId(), chave: textAt(row, "refNFe") }] : [],
    ),
    transpModFrete: codeOf(modFreteOpcoes, textAt(document, "transp.modFrete")),
    transpNome: textAt(document, "transp.transporta.xNome").slice(0, 60),
    transpCpfCnpj: textAt(document, "transp.transporta.CNPJ") || textAt(document, "transp.transporta.CPF"),
    transpIe: textAt(document, "transp.transporta.IE"),
    transpEndereco: textAt(document, "transp.transporta.xEnder"),
    transpMunicipio: textAt(document, "transp.transporta.xMun"),
    transpUf: textAt(document, "transp.transporta.UF"),
    obs: textAt(document, "infAdic.infCpl").slice(0, 5000),
    subtotal: money("vProd"),
    total: money("vNF"),
    totalFrete: money("vFrete"),
    totalSeguro: money("vSeg"),
    totalDesconto: money("vDesc"),
    totalOutrasDespesas: money("vOutro"),
    valorIcms: money("vICMS"),
    valorIcmsBc: money("vBC"),
    valorIcmsSt: money("vST"),
    valorIcmsStBc: money("vBCST"),
    valorIpi: money("vIPI"),
    valorPis: money("vPIS"),
    valorCofins: money("vCOFINS"),
    totalTributos: money("vTotTrib"),
    valorIbs: numberAt(reform, "gIBS.vIBS"),
    valorCbs: numberAt(reform, "gCBS.vCBS"),
    totais: {
      ibsCbsTotal: {
        valorBase: numberAt(reform, "vBCIBSCBS"),
        ibs: { valor: numberAt(reform, "gIBS.vIBS") },
        cbs: { valor: numberAt(reform, "gCBS.vCBS") },
      },
    },
  };
  return {
    note,
    issuer: partyOf(at(document, "emit"), "enderEmit"),
    recipient: partyOf(at(document, "dest"), "enderDest"),
    model: textAt(document, "ide.mod"),
  };
}
