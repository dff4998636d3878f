/** XML files of all fiscal documents of a period, for accountants. */
import { strToU8 } from "fflate";
import { CteSchema } from "#schema/cte/cte_pb.js";
import { InutilizacaoSchema } from "#schema/inutilizacao/inutilizacao_pb.js";
import { MdfeSchema } from "#schema/mdfe/mdfe_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import type { TipoDocumento } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { zipInPortions } from "../../../core/zip.ts";
import { isCancelledByIssuer } from "../../nfe/shared/issuerCancelled.ts";
import { danfeName, xmlOf } from "../../nfe/shared/noteXml.ts";
import { readXmlFile, voidingKey } from "../../nfe/shared/xmlFiles.ts";
import { xmlOf as serviceXml } from "./emission.ts";
import { notes as serviceNotes } from "./notes.ts";

/** Packs a zip file; with a kind, only its documents. */
export async function periodXmls(context: Context, first: Day, last: Day, tipoDocumento?: string) {
  // Both ends are inclusive. The field name is a parameter because each kind of document is filed
  // by a date of its own, such as issue, month of work or authorisation.
  const during = (fieldName: string): FilterConditionJson[] => [
    { fieldName, fieldType: "DATE_TIME", operator: "GTE", value: first },
    { fieldName, fieldType: "DATE_TIME", operator: "LTE", value: last },
  ];
  // Maps the path in the zip to the content. An equal path overwrites the earlier entry, so names
  // are built from what identifies a document.
  const files: Record<string, Uint8Array> = {};
  // A subset of the counts per kind, not an addition to them: a cancelled document raises both.
  // Voided number ranges don't count here.
  let cancelled = 0;
  // Adds the files as a side effect and returns how many documents had XML. Without `accepted`,
  // notes go by issue date whatever their state; true takes accepted purchases, false all others,
  // both by the date of the decision.
  const count = (tipo: TipoDocumento, accepted?: boolean): number => {
    if (tipoDocumento && tipoDocumento !== tipo) return 0;
    let found = 0;
    // Purchases are booked in the month in which they were accepted.
    const day = accepted ? "entradaDataHoraAceiteRejeicao" : "dataHoraEmissao";
    const conditions = [
      ...during(day),
      ...(accepted === undefined ? [] : [{ fieldName: "situacao", value: "ACEITA", not: !accepted }]),
    ];
    for (const note of context.records(NfeSchema).iterate({ match: { tipo }, conditions })) {
      const xml = xmlOf(context, note);
      // A note without stored XML is neither packed nor counted, so the totals match the documents
      // in the zip.
      if (!xml) continue;
      // Cancelled notes have a folder of their own, so that they are not booked by mistake.
      const isCancelled = note.situacao === "CANCELADA" || isCancelledByIssuer(note);
      // Cancellation is tested first: a purchase that was cancelled and not accepted goes to
      // "nfeentrada/canceladas", not to "nao-aceitas".
      const folder = isCancelled ? `${tipo}/canceladas` : accepted === false ? `${tipo}/nao-aceitas` : tipo;
      files[`${folder}/${danfeName(note)}.xml`] = strToU8(xml);
      const event = isCancelled && readXmlFile(context.store, context.orgId, "cancelled", note.chave ?? "");
      if (event) files[`${folder}/${danfeName(note)}-cancelamento.xml`] = strToU8(event);
      // Letters are numbered from 1 without gaps, and the first missing number ends the search.
      // With two letters, suffixes -1 and -2 are packed and the failed read of -3 stops the loop.
      for (
        let count = 1, letter;
        (letter = readXmlFile(context.store, context.orgId, "corrected", `${note.chave}-${count}`));
        count++
      ) {
        files[`${folder}/${danfeName(note)}-correcao-${count}.xml`] = strToU8(letter);
      }
      if (isCancelled) cancelled++;
      found++;
    }
    return found;
  };
  const [qtdeNfe, qtdeNfce] = [count("nfe"), count("nfce")];
  // The two runs have opposite conditions on the state, so no purchase is counted twice.
  const qtdeNfeEntrada = count("nfeentrada", true) + count("nfeentrada", false);
  let qtdeNfse = 0;
  for (const note of !tipoDocumento || tipoDocumento === "nfse"
    ? serviceNotes(context).iterate({ conditions: during("dataCompetencia") })
    : []) {
    const xml = serviceXml(context, note);
    if (!xml) continue;
    // Every state but authorised counts as cancelled here, so a replaced note with XML also lands
    // in "canceladas".
    const isCancelled = note.situacao !== "SITUACAO_AUTORIZADA";
    files[`nfse${isCancelled ? "/canceladas" : ""}/nfse-${note.chaveAcesso || note.numero}.xml`] = strToU8(xml);
    if (isCancelled) cancelled++;
    qtdeNfse++;
  }
  // Bills of lading and manifests, with what became of them. Those of others are files that the company has taken in.
  const cargo = (tipo: "cte" | "mdfe", documents: Iterable<{ chave?: string }>): number => {
    let found = 0;
    for (const { chave = "" } of documents) {
      const read = (kind: Parameters<typeof readXmlFile>[2], name = chave) =>
        readXmlFile(context.store, context.orgId, kind, name);
      const xml = read("authorised") || read("received");
      if (!xml) continue;
      // The stored event alone decides whether a document is cancelled; unlike with the notes
      // above, the record's state isn't consulted.
      const event = read("cancelled");
      const path = `${tipo}${event ? "/canceladas" : ""}/${tipo}-${chave}`;
      files[`${path}.xml`] = strToU8(xml);
      if (event) files[`${path}-cancelamento.xml`] = strToU8(event);
      for (let place = 1, letter; (letter = read("corrected", `${chave}-${place}`)); place++)
        files[`${path}-correcao-${place}.xml`] = strToU8(letter);
      if (event) cancelled++;
      found++;
    }
    return found;
  };
  // Cargo documents belong only to the full package; with a kind given, they aren't even read.
  const [qtdeCte, qtdeMdfe] = tipoDocumento
    ? [0, 0]
    : [
        cargo("cte", context.records(CteSchema).iterate({ conditions: during("dataEmissao") })),
        cargo("mdfe", context.records(MdfeSchema).iterate({ conditions: during("dataHoraEmissao") })),
      ];
  const voidings = context.records(InutilizacaoSchema).list({
    match: { situacao: "AUTORIZADA", ...(tipoDocumento && { modelo: tipoDocumento }) },
    conditions: during("dataHoraAutorizacao"),
  });
  let qtdeInutilizacao = 0;
  for (const { id, modelo, serie, numeroInicial, numeroFinal, dataHoraAutorizacao } of voidings) {
    const xml = readXmlFile(context.store, context.orgId, "voided", voidingKey(id, dataHoraAutorizacao));
    if (!xml) continue;
    // Without a series, 0 is written: numbers 10 to 12 of model "nfe" give
    // "nfe-serie-0-10-a-12.xml".
    files[`inutilizacoes/${modelo}-serie-${serie ?? 0}-${numeroInicial}-a-${numeroFinal}.xml`] = strToU8(xml);
    qtdeInutilizacao++;
  }
  // Checked before packing, so that nobody gets an empty zip. A single voiding or cargo file is
  // enough to pass.
  if (!Object.keys(files).length) throw invalid("Não há XML de notas neste período.");
  const content = await zipInPortions(Object.entries(files), ([name, content]) => ({ name, content }));
  return {
    content,
    // Accountants keep those of several companies together.
    name: `${["xmls", onlyCpfCnpj(context.orgs.get(context.orgId).cpfCnpj), first, last].filter(Boolean).join("_")}.zip`,
    qtdeNfe,
    qtdeNfce,
    qtdeNfeEntrada,
    qtdeNfse,
    qtdeCte,
    qtdeMdfe,
    qtdeInutilizacao,
    cancelled,
  };
}
