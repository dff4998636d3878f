/** Imports manifests from the XML of another system. */
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import type { MdfeJson, ProprietarioJson, UnidadeTransporteJson } from "#schema/mdfe/mdfe_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { allAt, at, numberAt, readXml, textAt, type XmlRead } from "../../core/xml.ts";
import { demandGenuine } from "../nfe/shared/genuine.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepXml } from "../nfe/shared/xmlFiles.ts";
import { authorisationAt } from "./ladingImport.ts";
import { knownManifest, rememberManifest, tripOf } from "./manifestAuthority.ts";
import { labelOf, manifests } from "./manifests.ts";

/**
 * A company's CNPJ and a person's CPF go into the same field, the CNPJ first. The tractor and the
 * trailers both use this, though they store the result differently.
 */
const ownerAt = (vehicle: XmlRead): ProprietarioJson => {
  const owner = at(vehicle, "prop");
  return {
    nome: textAt(owner, "xNome"),
    cnpj: textAt(owner, "CNPJ") || textAt(owner, "CPF"),
    ie: textAt(owner, "IE"),
    uf: textAt(owner, "UF"),
    rntrc: textAt(owner, "RNTRC"),
    tracaoProprietarioTipo: numberAt(owner, "tpProp"),
  };
};
/**
 * Tractor and trailers share these field names in the record, so one reader serves both. What only
 * the tractor has, such as the wheel type, is added by tripAt.
 */
const vehicleAt = (vehicle: XmlRead) => ({
  tracaoCodInternoVeiculo: textAt(vehicle, "cInt"),
  tracaoPlaca: textAt(vehicle, "placa"),
  tracaoRenavam: textAt(vehicle, "RENAVAM"),
  tracaoUf: textAt(vehicle, "UF"),
  tracaoTipoCarroceria: textAt(vehicle, "tpCar"),
  tracaoTara: numberAt(vehicle, "tara"),
  tracaoCapacidadeKg: numberAt(vehicle, "capKG"),
  tracaoCapacidadeM3: numberAt(vehicle, "capM3"),
});

/**
 * The counterpart of what signedManifest writes for each document: transport units, with their
 * load units inside. The ids are taken as they stand in the file.
 */
const unitsAt = (document: XmlRead): UnidadeTransporteJson[] =>
  allAt(document, "infUnidTransp").map((unit) => ({
    tipo: textAt(unit, "tpUnidTransp"),
    idUnidade: textAt(unit, "idUnidTransp"),
    unidadesCarga: allAt(unit, "infUnidCarga").map((load) => ({
      tipo: textAt(load, "tpUnidCarga"),
      idUnidade: textAt(load, "idUnidCarga"),
      pesoBruto: numberAt(load, "qtdRat"),
    })),
  }));

/** The state of a city, by its IBGE code. */
const stateOf = (context: Context, code: string): string =>
  code ? (context.records(CidadeSchema, "").first({ match: { codigoIbge: code } })?.uf ?? "") : "";

/** The trip in the document: vehicle, drivers, places, goods and insurance. */
function tripAt(context: Context, manifest: XmlRead): MdfeJson {
  // Drivers and the wheel type are children of the tractor element, so they are read from here and
  // not from the road part.
  const traction = at(manifest, "infModal.rodo.veicTracao");
  // The tractor's owner is spread over separate fields of "rodoviario", while each trailer keeps
  // its owner as an object of its own. The document writer expects this difference.
  const owner = ownerAt(traction);
  const [ufCarregamento, ufDescarregamento] = [textAt(manifest, "ide.UFIni"), textAt(manifest, "ide.UFFim")];
  // Notes and ladings differ only in the names of their elements, so one helper reads both. Each
  // row gets a new id, since the file has none.
  const keysAt = (place: XmlRead, element: string, name: string) =>
    allAt(place, element).map((row) => ({ id: newId(), chave: textAt(row, name), unidadesTransporte: unitsAt(row) }));
  // The file gives one state for loading, so all loading places take it. An unloading place gets
  // its state from its city's code and falls back to the final state if the city isn't found.
  // Endorsements are joined with ", ", a form that the writer's insurance block can split again.
  return {
    tipoAmbiente: textAt(manifest, "ide.tpAmb"),
    formaEmissao: textAt(manifest, "ide.tpEmis"),
    numero: numberAt(manifest, "ide.nMDF"),
    serie: numberAt(manifest, "ide.serie"),
    tipoEmitente: numberAt(manifest, "ide.tpEmit"),
    tipoTransportador: numberAt(manifest, "ide.tpTransp"),
    modalidade: numberAt(manifest, "ide.modal"),
    ufCarregamento,
    ufDescarregamento,
    rodoviario: {
      ...vehicleAt(traction),
      rntrc: textAt(manifest, "infModal.rodo.infANTT.RNTRC"),
      ciot: textAt(manifest, "infModal.rodo.infANTT.infCIOT.CIOT"),
      tracaoTipoRodado: textAt(traction, "tpRod"),
      tracaoProprietarioNome: owner.nome,
      tracaoProprietarioCpfCnpj: owner.cnpj,
      tracaoProprietarioIe: owner.ie,
      tracaoProprietarioUf: owner.uf,
      tracaoProprietarioRntrc: owner.rntrc,
      tracaoProprietarioTipo: owner.tracaoProprietarioTipo,
    },
    rodoviarioReboques: allAt(manifest, "infModal.rodo.veicReboque").map((trailer) => ({
      ...vehicleAt(trailer),
      id: newId(),
      proprietario: ownerAt(trailer),
    })),
    condutores: allAt(traction, "condutor").map((driver) => ({
      id: newId(),
      nome: textAt(driver, "xNome"),
      cpf: textAt(driver, "CPF"),
    })),
    carregamentos: allAt(manifest, "ide.infMunCarrega").map((place) => ({
      id: newId(),
      uf: ufCarregamento,
      municipio: textAt(place, "xMunCarrega"),
      municipioCodigo: textAt(place, "cMunCarrega"),
    })),
    percursos: allAt(manifest, "ide.infPercurso").map((place) => ({ id: newId(), uf: textAt(place, "UFPer") })),
    descarregamentos: allAt(manifest, "infDoc.infMunDescarga").map((place) => ({
      id: newId(),
      uf: stateOf(context, textAt(place, "cMunDescarga")) || ufDescarregamento,
      municipio: textAt(place, "xMunDescarga"),
      municipioCodigo: textAt(place, "cMunDescarga"),
      nfes: keysAt(place, "infNFe", "chNFe"),
      ctes: keysAt(place, "infCTe", "chCTe"),
    })),
    seguro: {
      responsavelTipo: textAt(manifest, "seg.infResp.respSeg"),
      responsavelCnpj: textAt(manifest, "seg.infResp.CNPJ") || textAt(manifest, "seg.infResp.CPF"),
      seguradora: textAt(manifest, "seg.infSeg.xSeg"),
      seguradoraCnpj: textAt(manifest, "seg.infSeg.CNPJ"),
      numApolice: textAt(manifest, "seg.nApol"),
      averbacoes: allAt(manifest, "seg.nAver").map(String).join(", "),
    },
    produtoPredominante: {
      tipoCarga: textAt(manifest, "prodPred.tpCarga"),
      nome: textAt(manifest, "prodPred.xProd"),
      ncm: textAt(manifest, "prodPred.NCM"),
      cean: textAt(manifest, "prodPred.cEAN"),
    },
    valorCarga: numberAt(manifest, "tot.vCarga"),
    codigoUnidade: textAt(manifest, "tot.cUnid"),
    pesoBrutoTotal: numberAt(manifest, "tot.qCarga"),
    infAdicionalFisco: textAt(manifest, "infAdic.infAdFisco"),
    infAdicionalContibuinte: textAt(manifest, "infAdic.infCpl"),
  };
}

/**
 * Reads the file, checks that it is an authorised manifest of this company, and only then stores
 * the XML and creates the record. Each check has its own message, so the order decides what the
 * user is told first.
 */
export function importManifest(context: Context, arquivoBase64: string): MdfeJson {
  // A browser may send the file as a data URL. Everything up to the first comma is cut off:
  // "data:text/xml;base64,PD94" leaves "PD94". Plain base64 passes unchanged.
  const xml = Buffer.from(arquivoBase64.replace(/^data:[^,]*,/, ""), "base64").toString("utf8");
  const file = readXml(xml);
  // Both forms are accepted here, with and without the protocol around the manifest. The bare form
  // is then refused further down, with a message that asks for the authorised XML.
  const manifest = at(file, "mdfeProc.MDFe.infMDFe") ?? at(file, "MDFe.infMDFe");
  // The id is "MDFe" followed by the key, 48 characters in all, so 44 are left. A file of another
  // kind has no such id and fails the length test.
  const chave = textAt(manifest, "@Id").replace(/^MDFe/, "");
  if (chave.length !== 44) throw invalid("O arquivo não é o XML de um MDF-e.", "arquivoBase64");
  const { cnpj } = issuerOf(context);
  // The CNPJ must match twice, in the issuer's element and in characters 7 to 20 of the key.
  // Either one alone could name a different company.
  if (onlyCpfCnpj(textAt(manifest, "emit.CNPJ")) !== cnpj || chave.slice(6, 20) !== cnpj)
    throw invalid("Este MDF-e não é da empresa: o CNPJ do emitente é outro.", "arquivoBase64");
  const { protocolo, at: authorisedAt } = authorisationAt(file, "mdfeProc.protMDFe");
  if (!protocolo)
    throw invalid("O arquivo não traz a autorização da SEFAZ. Use o XML de um MDF-e autorizado.", "arquivoBase64");
  // Works on the text as it arrived, not on the parsed tree, and comes after the simpler checks so
  // that their clearer messages appear first.
  demandGenuine(xml, { root: "MDFe", part: "infMDFe", protocol: "mdfeProc.protMDFe" });

  // The search for a known manifest, the stored XML and the new record share one transaction, so
  // that they succeed or fail together.
  return context.transaction(() => {
    const known = manifests(context).first({ match: { chave } });
    if (known) throw invalid(`O ${labelOf(known)} já está no sistema.`, "arquivoBase64");
    // Uses the time of issue, then that of the authorisation, then the current time. The result is
    // in UTC: 08:00:00-03:00 becomes 11:00:00.000Z. A text that isn't a date makes toISOString
    // throw, which ends the import.
    const dataHoraEmissao = new Date(textAt(manifest, "ide.dhEmi") || authorisedAt || Date.now()).toISOString();
    // The record starts as AUTORIZADO because the protocol has been checked above. The fields read
    // by tripAt come last, but none of them has the name of a field set before it.
    const mdfe: MdfeJson = {
      chave,
      protocolo,
      situacao: "AUTORIZADO",
      informadoExternamente: true,
      dataHoraEmissao,
      dataHoraAutorizacao: authorisedAt,
      ...tripAt(context, manifest),
    };
    // The original text is kept under "received", apart from the "sent" and "authorised" files of
    // manifests issued here.
    keepXml(context.store, context.orgId, "received", chave, xml);
    // Tell the simulated authority about the document, unless it knows it already.
    if (!knownManifest(context.store, chave))
      rememberManifest(context.store, {
        key: chave,
        protocol: protocolo,
        at: authorisedAt ?? dataHoraEmissao,
        trip: tripOf(mdfe.rodoviario!.tracaoPlaca!, mdfe.tipoEmitente, mdfe.ufDescarregamento!),
        state: "open",
      });
    return manifests(context).create(mdfe);
  });
}
