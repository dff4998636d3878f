/** Imports bills of lading from the XML of another system. */
import type { CteJson, ParteJson } from "#schema/cte/cte_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import {
  optionsTipoCte,
  optionsTipoServico,
  optionsTomadorServico,
  STATE,
  type NumberOption,
} from "../../../src/modules/transport/shared/ladingCodes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { allAt, at, numberAt, readXml, textAt, type XmlRead } from "../../core/xml.ts";
import { demandGenuine } from "../nfe/shared/genuine.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepXml } from "../nfe/shared/xmlFiles.ts";
import { rememberLading } from "./ladingAuthority.ts";
import { labelOf, ladings, referenceOf, takerOf, tellBooked } from "./ladings.ts";

/**
 * A code that the list lacks gives 1 instead of an error, so an unlisted type of document or
 * service does not stop the import.
 */
const valueOf = (options: readonly NumberOption[], code: string): number =>
  options.find((option) => option.code === code)?.value ?? 1;
/**
 * Moments are stored in UTC: "2024-05-01T22:00:00-03:00" becomes "2024-05-02T01:00:00.000Z", which
 * is already the next day. Text that is no date gives undefined; without that check toISOString
 * would throw a RangeError.
 */
const momentAt = (node: XmlRead, path: string): string | undefined => {
  const moment = Date.parse(textAt(node, path));
  return Number.isNaN(moment) ? undefined : new Date(moment).toISOString();
};

/**
 * The address element has another name in each party, such as enderReme within rem, so the caller
 * passes both names. A party without a CNPJ is identified by its CPF.
 */
function partyAt(lading: XmlRead, name: string, address: string): ParteJson {
  const party = at(lading, name);
  const place = at(party, address);
  return {
    nome: textAt(party, "xNome"),
    documento: textAt(party, "CNPJ") || textAt(party, "CPF"),
    ie: textAt(party, "IE"),
    fone: textAt(party, "fone"),
    email: textAt(party, "email"),
    endereco: textAt(place, "xLgr"),
    numero: textAt(place, "nro"),
    complemento: textAt(place, "xCpl"),
    bairro: textAt(place, "xBairro"),
    cidade: textAt(place, "xMun"),
    cidadeCodigo: numberAt(place, "cMun"),
    uf: textAt(place, "UF"),
    cep: textAt(place, "CEP"),
  };
}

/** The authorisation in a document's file: protocol and time. */
export function authorisationAt(file: XmlRead, path: string): { protocolo: string; at?: string } {
  const protocolo = textAt(file, `${path}.infProt.nProt`);
  // Only the statuses 100 and 150 count as an authorisation. With any other one the protocol is
  // returned empty even if the file has a number, and importLading refuses the document for that.
  return ["100", "150"].includes(textAt(file, `${path}.infProt.cStat`))
    ? { protocolo, at: momentAt(file, `${path}.infProt.dhRecbto`) }
    : { protocolo: "" };
}

/** The freight in the document: parties, route, price and notes. */
function freightAt(lading: XmlRead): CteJson {
  // The payer's role stands in toma4 or in toma3. Name and documents are read from toma4 alone, so
  // after toma3 they stay empty here and importLading fills them through takerOf.
  const role = textAt(lading, "ide.toma4.toma") || textAt(lading, "ide.toma3.toma");
  // The element within ICMS is named after the tax case, so the first child is taken whatever its
  // name is. The empty object is needed for a document without ICMS, because Object.values throws
  // on undefined.
  const tax = Object.values((at(lading, "imp.ICMS") ?? {}) as Record<string, XmlRead>)[0];
  // The second name covers the tax case whose elements end in OutraUF: without vBC, a vBCOutraUF
  // of 500 gives a base of 500. A zero in the first element also leads to the second.
  const taxAt = (name: string) => numberAt(tax, name) || numberAt(tax, `${name}OutraUF`);
  const taker = at(lading, "ide.toma4");
  // Price and tax are copied as the document states them, not added up from the components. The
  // weight is that of the first infQ row with the unit "01"; rows in other units are passed over.
  // Keys of related documents come from four places, and blanks must be filtered out before
  // referenceOf, which throws on an empty key and would end the whole import.
  return {
    ambiente: numberAt(lading, "ide.tpAmb"),
    serie: numberAt(lading, "ide.serie"),
    numero: numberAt(lading, "ide.nCT"),
    dataEmissao: momentAt(lading, "ide.dhEmi"),
    cfop: textAt(lading, "ide.CFOP"),
    naturezaOperacao: textAt(lading, "ide.natOp"),
    tipoCte: valueOf(optionsTipoCte, textAt(lading, "ide.tpCTe")),
    tipoServico: valueOf(optionsTipoServico, textAt(lading, "ide.tpServ")),
    modal: numberAt(lading, "ide.modal") || 1,
    cteGlobalizado: textAt(lading, "ide.indGlobalizado") === "1",
    municipioInicioCodigo: numberAt(lading, "ide.cMunIni"),
    municipioInicioNome: textAt(lading, "ide.xMunIni"),
    ufInicio: textAt(lading, "ide.UFIni"),
    municipioFimCodigo: numberAt(lading, "ide.cMunFim"),
    municipioFimNome: textAt(lading, "ide.xMunFim"),
    ufFim: textAt(lading, "ide.UFFim"),
    valorPrestacao: numberAt(lading, "vPrest.vTPrest"),
    valorReceber: numberAt(lading, "vPrest.vRec"),
    valorTributos: numberAt(lading, "imp.vTotTrib"),
    produtoPredominante: textAt(lading, "infCTeNorm.infCarga.proPred"),
    valorCarga: numberAt(lading, "infCTeNorm.infCarga.vCarga"),
    pesoTotal: numberAt(
      allAt(lading, "infCTeNorm.infCarga.infQ").find((row) => textAt(row, "cUnid") === "01"),
      "qCarga",
    ),
    observacao: textAt(lading, "compl.xObs"),
    rntrc: textAt(lading, "infCTeNorm.infModal.rodo.RNTRC"),
    icmsCst: textAt(tax, "CST"),
    icmsVBc: taxAt("vBC"),
    icmsPIcms: taxAt("pICMS"),
    icmsVIcms: taxAt("vICMS"),
    icmsPRedBc: taxAt("pRedBC"),
    tomador: {
      servico: optionsTomadorServico.find(({ code }) => code === role)?.name ?? "TOMADOR_SERVICO_REMETENTE",
      nome: textAt(taker, "xNome"),
      documento: textAt(taker, "CNPJ") || textAt(taker, "CPF"),
      ie: textAt(taker, "IE"),
    },
    remetente: partyAt(lading, "rem", "enderReme"),
    destinatario: partyAt(lading, "dest", "enderDest"),
    expedidor: partyAt(lading, "exped", "enderExped"),
    recebedor: partyAt(lading, "receb", "enderReceb"),
    componentesPrestacao: allAt(lading, "vPrest.Comp").map((row) => ({
      id: newId(),
      tipo: "TIPO_COMPONENTE_VPREST_OUTROS",
      nome: textAt(row, "xNome"),
      valor: numberAt(row, "vComp"),
    })),
    documentosReferenciados: [
      ...allAt(lading, "infCTeNorm.infDoc.infNFe").map((row) => textAt(row, "chave")),
      ...allAt(lading, "infCTeNorm.docAnt.emiDocAnt").map((row) => textAt(row, "idDocAnt.idDocAntEle.chCTe")),
      textAt(lading, "infCTeNorm.infCteSub.chCte"),
      ...allAt(lading, "infCteComp").map((row) => textAt(row, "chCTe")),
    ]
      .filter(Boolean)
      .map((chave) => ({ id: newId(), ...referenceOf(chave) })),
  };
}

/**
 * All checks of the file come before the transaction, so a refused file stores nothing. The result
 * goes straight to create and not through presentLading, which would calculate price and tax again
 * from the components and the company's regime.
 */
export function importLading(context: Context, xml: string): CteJson {
  const file = readXml(xml);
  // A CT-e without the cteProc envelope is recognised too, but it has no protocol at the path read
  // below, so it is refused for its missing authorisation and not as an unknown file.
  const lading = at(file, "cteProc.CTe.infCte") ?? at(file, "CTe.infCte");
  // The Id is "CTe" followed by the 44 digits of the access key. A file of another kind has no
  // such Id and fails the length check.
  const chave = textAt(lading, "@Id").replace(/^CTe/, "");
  if (chave.length !== 44) throw invalid("O arquivo não é o XML de um CT-e.", "xml");
  // Characters 6 to 19 of the key hold the issuer's CNPJ, after two digits for the state and four
  // for year and month. Both the issuer element and the key must name this company.
  if (
    onlyCpfCnpj(textAt(lading, "emit.CNPJ")) !== issuerOf(context).cnpj ||
    chave.slice(6, 20) !== issuerOf(context).cnpj
  )
    throw invalid("Este CT-e não é da empresa: o CNPJ do emitente é outro.", "xml");
  const { protocolo, at: authorisedAt } = authorisationAt(file, "cteProc.protCTe");
  if (!protocolo) throw invalid("O arquivo não traz a autorização da SEFAZ. Use o XML de um CT-e autorizado.", "xml");
  demandGenuine(xml, { root: "CTe", part: "infCte", protocol: "cteProc.protCTe" });
  // The search for a duplicate shares the transaction with the writes, so that check and storage
  // belong together.
  return context.transaction(() => {
    const known = ladings(context).first({ match: { chave } });
    if (known) throw invalid(`O ${labelOf(known)} já está no sistema.`, "xml");
    const freight = freightAt(lading);
    // The order matters: tomador comes last to replace the one within freight. If the payer is one
    // of the parties, takerOf copies name and documents from that party.
    const cte: CteJson = {
      ...{ chave, protocolo, situacao: STATE.authorised, importado: true },
      ...freight,
      tomador: takerOf(freight),
    };
    // The XML is kept as it was received, under its key. The moment passed on below is that of the
    // authorisation, else that of issue, else now, since momentAt may have given undefined for
    // either.
    keepXml(context.store, context.orgId, "received", chave, xml);
    // Tell the simulated authority about the document, which another system has issued.
    rememberLading(context.store, chave, authorisedAt ?? cte.dataEmissao ?? new Date().toISOString());
    // The empty object stands for the state before: the document was booked in no month, so the
    // import counts as an addition to the month of dataEmissao. Without that date no month is
    // told.
    tellBooked(context, {}, cte);
    return ladings(context).create(cte);
  });
}
