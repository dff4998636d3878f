/** The data of the printed manifest (DAMDFE). */
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { formatDocument } from "../../../src/core/format/text.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { nomeArquivoPorChave } from "../../../src/modules/reports/shared/fileNames.ts";
import {
  CONTINGENCY_EMISSION,
  optionsTipoCarroceria,
  optionsTipoEmitente,
  optionsTipoRodado,
} from "../../../src/modules/transport/shared/manifestCodes.ts";
import { documentsOf, ownerOf } from "../../../src/modules/transport/shared/authorityRules.ts";
import type { Context } from "../../core/context.ts";
import { issuerOf, issuerOn } from "../nfe/shared/issuer.ts";
import { readXmlFile } from "../nfe/shared/xmlFiles.ts";
import { makeReportFile, type ReportFile } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";
import { companyOf } from "./dacte.ts";
import { qrCodeOf } from "./manifestDocument.ts";

/**
 * Ends each text that warningOf returns, so the printed manifest carries it in whatever situation
 * it stands.
 */
const WORTHLESS = "SEM VALOR FISCAL";

/**
 * Picks the line by order of tests. A manifest in PENDENTE that was not emitted in contingency
 * falls through both tests and prints "MDF-E PENDENTE - SEM VALOR FISCAL".
 */
function warningOf({ situacao, formaEmissao }: MdfeJson): string {
  if (situacao === "AUTORIZADO" || situacao === "ENCERRADO") return `EMITIDO EM HOMOLOGAÇÃO - ${WORTHLESS}`;
  // The contingency form counts only while the manifest is pending: once it is authorised or
  // closed, the test above has already answered, even if formaEmissao still says contingency.
  if (situacao === "PENDENTE" && formaEmissao === CONTINGENCY_EMISSION) return `EMISSÃO EM CONTINGÊNCIA - ${WORTHLESS}`;
  return `MDF-E ${situacao} - ${WORTHLESS}`;
}

/**
 * Compares strictly, so a code must have the type of the option's value. An unknown or missing
 * code gives an empty text, and the trailer line then shows just its "Reboque: " prefix.
 */
const wordOf = (options: readonly { value: unknown; text: string }[], value: unknown) =>
  options.find((option) => option.value === value)?.text ?? "";

/**
 * Gathers what the sheet shows as plain values, mostly text already formatted for print. Drafts go
 * through here too, so missing parts become blanks, zeros or "sem número".
 */
export function damdfeData(context: Context, mdfe: MdfeJson) {
  // The defaults let a manifest without road data or key be printed; without a key the QR code
  // stays empty as well.
  const { rodoviario = {}, chave = "" } = mdfe;
  const { nfes, ctes } = documentsOf(mdfe);
  const owner = ownerOf(rodoviario);
  // Shared by the tractor and the trailers, so both have the same columns. A capacity of 0 or none
  // is left blank instead of printing "0 KG".
  const vehicle = (plate = "", uf = "", kind = "", capacity = 0, rntrc = "") => ({
    placa: plate,
    uf,
    tipo: kind,
    capacidade: capacity ? `${quantityText(capacity)} KG` : "",
    rntrc,
  });
  // The sent XML serves twice below: issuerOn gets it together with the present issuer, and the QR
  // code address is taken from its qrCodMDFe tag. There "&amp;" has to become "&" again, since XML
  // escapes it; if the tag is not found, qrCodeOf builds the address from the key.
  const sent = readXmlFile(context.store, context.orgId, "sent", chave);
  // The tractor's RNTRC is the owner's, and the one of the road data if the owner's is missing or
  // empty. Unit "02" prints the weight as TON, and other codes as KG. The documents follow the
  // order of the unloading places, with the NF-e before the CT-e within one place. The lines for
  // protocol, closing and cancellation depend on their protocol numbers, not on the situation, so
  // a date without a protocol prints nothing.
  return {
    emitente: companyOf(issuerOn(sent, issuerOf(context))),
    aviso: warningOf(mdfe),
    numero: mdfe.numero || "sem número",
    serie: mdfe.serie ?? 1,
    chave,
    qrCode: chave ? (/<qrCodMDFe>([^<]+)/.exec(sent)?.[1]?.replaceAll("&amp;", "&") ?? qrCodeOf(chave)) : "",
    emissao: formatDatetime(mdfe.dataHoraEmissao, "DD/MM/YYYY HH:mm"),
    protocolo: mdfe.protocolo
      ? `${mdfe.protocolo}  ${formatDatetime(mdfe.dataHoraAutorizacao, "DD/MM/YYYY HH:mm")}`
      : "",
    tipoEmitente: wordOf(optionsTipoEmitente, mdfe.tipoEmitente),
    ufCarregamento: mdfe.ufCarregamento ?? "",
    ufDescarregamento: mdfe.ufDescarregamento ?? "",
    percurso: (mdfe.percursos ?? []).map(({ uf }) => uf).join(", "),
    rntrc: rodoviario.rntrc ?? "",
    ciot: rodoviario.ciot ?? "",
    veiculos: [
      vehicle(
        rodoviario.tracaoPlaca,
        rodoviario.tracaoUf,
        wordOf(optionsTipoRodado, rodoviario.tracaoTipoRodado),
        rodoviario.tracaoCapacidadeKg,
        owner.rntrc || rodoviario.rntrc,
      ),
      ...(mdfe.rodoviarioReboques ?? []).map((trailer) =>
        vehicle(
          trailer.tracaoPlaca,
          trailer.tracaoUf,
          `Reboque: ${wordOf(optionsTipoCarroceria, trailer.tracaoTipoCarroceria)}`,
          trailer.tracaoCapacidadeKg,
          trailer.proprietario?.rntrc,
        ),
      ),
    ],
    condutores: (mdfe.condutores ?? []).map(({ nome, cpf }) => ({ nome, cpf: formatDocument(cpf ?? "") })),
    qNfe: nfes.length,
    qCte: ctes.length,
    valor: formataDinheiro(mdfe.valorCarga ?? 0),
    peso: `${quantityText(mdfe.pesoBrutoTotal ?? 0, 4)} ${mdfe.codigoUnidade === "02" ? "TON" : "KG"}`,
    carregamentos: (mdfe.carregamentos ?? []).map(({ municipio, uf }) => `${municipio}/${uf}`).join(", "),
    documentos: (mdfe.descarregamentos ?? []).flatMap(({ municipio, uf, nfes: notes = [], ctes: ladings = [] }) => [
      ...notes.map((document) => ({ local: `${municipio}/${uf}`, tipo: "NF-e", chave: document.chave })),
      ...ladings.map((document) => ({ local: `${municipio}/${uf}`, tipo: "CT-e", chave: document.chave })),
    ]),
    obs: [mdfe.infAdicionalContibuinte, mdfe.infAdicionalFisco].filter(Boolean).join("\n"),
    encerramento: mdfe.protocoloEncerramento
      ? `Encerrado em ${formatDatetime(mdfe.dataHoraEncerramento, "DD/MM/YYYY HH:mm")}, protocolo ${mdfe.protocoloEncerramento}`
      : "",
    cancelamento: mdfe.protocoloCancelamento
      ? `Cancelado em ${formatDatetime(mdfe.dataHoraCancelamento, "DD/MM/YYYY HH:mm")}: ${mdfe.motivoCancelamento}`
      : "",
  };
}

/**
 * Uses the key's file name if there is one; otherwise number 12 gives "mdfe-12", and a draft
 * without a number "mdfe-rascunho".
 */
export const damdfeName = ({ chave, numero }: MdfeJson): string =>
  nomeArquivoPorChave(chave, noteKinds.mdfe.file) || `mdfe-${numero || "rascunho"}`;

/**
 * It is not async: what findReport or damdfeData throws comes out at the call itself, before there
 * is a promise to reject.
 */
export const damdfePdf = (context: Context, mdfe: MdfeJson): Promise<ReportFile> =>
  makeReportFile(context, {
    report: findReport(context, { modulo: noteKinds.mdfe.report }),
    data: damdfeData(context, mdfe),
    format: "REPORT_FORMAT_PDF",
    name: damdfeName(mdfe),
  });
