/** The calls for manifests (MDF-e). */
import { MdfeSchema, type MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { MdfeService, type EnviaEmailWhatsappRequestJson, type ListMdfeRequestJson } from "#schema/mdfe/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { FieldMaskJson } from "#schema/metadata/metadata_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { plateOf } from "../../../src/core/format/text.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { NORMAL_EMISSION } from "../../../src/modules/transport/shared/manifestCodes.ts";
import { openManifest } from "../../../src/modules/transport/shared/manifestFields.ts";
import { besideColleagues, wholeRecord } from "../../core/colleagues.ts";
import { ownerOf } from "../../../src/modules/transport/shared/authorityRules.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { MailFile } from "../../core/outbox.ts";
import { publicAddress } from "../../core/pages.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { STATE } from "../../../src/modules/transport/shared/ladingCodes.ts";
import { beforeCancellingNote } from "../nfe/shared/cancellation.ts";
import { explain } from "../nfe/shared/explain.ts";
import { labelOf as noteLabel } from "../nfe/shared/notes.ts";
import { followMailed, noteSending, sendDocuments } from "../nfe/shared/sending.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { damdfeData, damdfeName, damdfePdf } from "./damdfe.ts";
import { dateConditions } from "./dates.ts";
import { labelOf as ladingLabel, ladings } from "./ladings.ts";
import { openManifestLink, publicPath } from "./links.ts";
import { cancelManifest, closeManifest, issueManifest, recoverProtocol, xmlOf } from "./manifestEmission.ts";
import { importManifest } from "./manifestImport.ts";
import { completed, demandOpen, keepManifest, labelOf, manifests } from "./manifests.ts";

/**
 * Each rule call below ties one of these methods to its handler when the module is loaded. The
 * module exports nothing, so it has to be imported for its effect.
 */
const { method } = MdfeService;

/** The manifest with its XML, which is stored in files. */
const whole = (context: Context, mdfe: MdfeJson): MdfeJson => ({
  ...mdfe,
  xmlAutorizacao: xmlOf(context, mdfe, mdfe.informadoExternamente ? "received" : "authorised"),
  xmlCancelamento: xmlOf(context, mdfe, "cancelled"),
});

/**
 * Turns the short search fields of the request into filter conditions. A field that is missing or
 * empty adds no condition, so an empty request restricts nothing.
 */
function conditionsOf({
  placa,
  chave,
  situacao = [],
  createdAtGte,
  createdAtLte,
}: ListMdfeRequestJson): FilterConditionJson[] {
  // The key is cleaned as it was on storing, so one typed with spaces still matches. The states
  // become one quoted list, such as 'AUTORIZADO','PENDENTE'. Quotes inside a state are removed
  // first, because they would end the literal early and change the condition.
  return [
    ...(placa ? [{ fieldName: "rodoviario.tracaoPlaca", operator: "EQUALS" as const, value: placa }] : []),
    ...(chave ? [{ fieldName: "chave", operator: "EQUALS" as const, value: cleanKey(chave) || chave }] : []),
    ...(situacao.length
      ? [
          {
            fieldName: "situacao",
            operator: "IN" as const,
            value: `'${situacao.map((state) => state.replaceAll("'", "")).join("','")}'`,
          },
        ]
      : []),
    ...dateConditions("createdAt", createdAtGte, createdAtLte),
  ];
}

// Ids given directly in the request replace those of the filter, but an empty list counts as not
// given. Conditions are added to the filter's own and don't replace them. The rows come without
// XML, as whole isn't applied here.
rule(method.list, (request, context) => {
  const { filter = {}, ids } = request;
  return {
    mdfeList: manifests(context).list({
      ...filter,
      ids: ids?.length ? ids : filter.ids,
      conditions: [...(filter.conditions ?? []), ...conditionsOf(request)],
    }),
  };
});
// followMailed runs before the record is read, so that whatever it writes to the manifest is
// already in this answer.
rule(method.get, ({ id = "" }, context) => {
  followMailed(context);
  return { mdfe: whole(context, manifests(context).get(id)) };
});

/**
 * Stores a new draft, also for emitir when the form has no id yet.
 */
function make(context: Context, draft: MdfeJson = {}): MdfeJson {
  // There is no stored record to take read-only fields from, hence the undefined. An id in the
  // draft is dropped, so a copied manifest becomes a new record and can't overwrite its source.
  const { id: _, ...own } = keepReadOnly(MdfeSchema, draft as JsonObject, undefined) as MdfeJson;
  // A series that is missing, zero or not a number becomes 1. The state is written last, so a
  // draft begins as DIGITADO whatever the caller sent.
  return manifests(context).create(completed(context, { ...own, serie: Number(own.serie) || 1, situacao: "DIGITADO" }));
}
/** Changes a manifest, and keeps what a colleague has added since the page was loaded. */
const change = (context: Context, id: string, mdfe: MdfeJson, mask?: FieldMaskJson): MdfeJson =>
  context.transaction(() => {
    // Read inside the transaction, so the state that is checked and the record that is merged are
    // the ones that get overwritten.
    const stored = manifests(context).get(id);
    demandOpen(stored);
    // Totals are calculated again from the notes, so that changes of two users don't conflict.
    const summed = mdfe.calculaTotalBaseadoNotas ? ["valorCarga", "pesoBrutoTotal"] : [];
    // Without a mask, the whole record counts as sent. The summed fields are named so that a total
    // which differs between two pages isn't taken for a conflict.
    const sent = besideColleagues(context, MdfeSchema, stored, mdfe, mask ?? wholeRecord(MdfeSchema), summed);
    // completed runs after the merge, because the totals depend on the rows of both users: a page
    // with a note of 1000 and a colleague's note of 640 give 1640. The id is set last, so the
    // record that was asked for is the one written.
    return keepManifest(context, completed(context, { ...changed(MdfeSchema, stored, sent, mask), id }));
  });

rule(method.create, ({ mdfe }, context) => {
  if (!mdfe) throw invalid("A chamada não traz o MDF-e.", "mdfe");
  return { mdfe: make(context, mdfe) };
});
// The id may stand beside the manifest or inside it; the outer one wins.
rule(method.update, ({ id, mdfe = {}, updateMask }, context) => ({
  mdfe: whole(context, change(context, id || mdfe.id || "", mdfe, updateMask)),
}));
rule(method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    const mdfe = manifests(context).find(id);
    // Done already, such as by a retry after a lost answer.
    if (!mdfe) return { id };
    // Only a manifest that may still be changed can be deleted. The check and the deletion share a
    // transaction, so the state can't change between them.
    demandOpen(mdfe);
    manifests(context).delete(id, hard);
    return { id };
  }),
);

// --- At the authority

/** Stores the form and issues the manifest. If it was sent already, it is not changed, and its result is queried. */
rule(method.emitir, async ({ mdfe }, context) => {
  // Four cases meet here: a new form is stored and issued, an open manifest with a form is changed
  // and issued, an id alone is issued as stored, and one that is no longer open ignores the form.
  if (!mdfe) throw invalid("A chamada não traz o MDF-e.", "mdfe");
  const { id } = mdfe;
  // Issuing a form without an id also creates a record, so it needs the right to create as well.
  // This is asked before make, so that a refused call leaves no draft behind.
  if (!id) context.demand("fiscal.mdfe.cria");
  // rodoviario tells a full form from a bare id. If a bare id went through change, the missing
  // fields would be taken for emptied ones. A manifest that was just made holds the form already
  // and skips the change.
  const stored = id ? manifests(context).get(id) : make(context, mdfe);
  // Without the form's data, the stored manifest is issued.
  if (id && openManifest(stored.situacao) && mdfe.rodoviario) change(context, id, mdfe);
  // Only the id is passed on, because stored was read before the change and may be out of date by
  // now.
  return { mdfe: whole(context, await issueManifest(context, stored.id!)) };
});
rule(method.cancelar, async ({ id = "", motivoCancelamento }, context) => ({
  mdfe: whole(context, await cancelManifest(context, id, motivoCancelamento)),
}));
// The request is passed on as a whole, since a manifest can be closed by its id or, if it isn't on
// file, by its key and protocol.
rule(method.encerrar, async (request, context) => ({ mdfe: await closeManifest(context, request) }));
rule(method.recuperaProtocolo, async ({ chave }, context) => ({ mdfe: await recoverProtocol(context, chave) }));
rule(method.importaXml, ({ arquivoBase64 = "" }, context) => ({
  mdfe: whole(context, importManifest(context, arquivoBase64)),
}));

// --- What earlier trips tell

/** Vehicles of earlier manifests, one for each plate, last used first. */
function vehiclesOf(context: Context) {
  // The list is sorted from new to old, so the first row seen for a plate is its latest trip, and
  // later rows with that plate are skipped. The limit of 500 counts manifests, not vehicles.
  const seen = new Set<string>();
  return manifests(context)
    .list({ orderBy: [{ fieldName: "createdAt", direction: "DESC" }], limit: 500 })
    .flatMap(({ rodoviario }) => {
      const plate = rodoviario?.tracaoPlaca;
      if (!plate || seen.has(plate)) return [];
      seen.add(plate);
      // The row keeps the rest of the vehicle's data. These three fields are blanked, so that a
      // new trip doesn't inherit them from an old one.
      return [{ ...rodoviario, ciot: "", ciotCpfCnpj: "", codigoAgendamentoPorto: "" }];
    });
}
rule(method.listVeiculos, (_request, context) => ({ veiculos: vehiclesOf(context) }));

/** Finds a vehicle in earlier manifests, else in the registered carriers. */
rule(method.consultaVeiculo, ({ placa = "" }, context) => {
  // Brings the typed plate into the stored spelling, so abc1d23 finds ABC1D23.
  const plate = plateOf(placa);
  const known = manifests(context).first({
    match: { "rodoviario.tracaoPlaca": plate },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
  })?.rodoviario;
  if (known) {
    // The answer carries these numbers as text. Zero counts as unknown and becomes an empty
    // string, while 7500 becomes "7500".
    const text = (value?: number) => (value ? String(value) : "");
    return {
      veiculo: {
        placa: plate,
        renavam: known.tracaoRenavam,
        uf: known.tracaoUf,
        tipoRodado: known.tracaoTipoRodado,
        tipoCarroceria: known.tracaoTipoCarroceria,
        tara: text(known.tracaoTara),
        capacidadeKg: text(known.tracaoCapacidadeKg),
        capacidadeM3: text(known.tracaoCapacidadeM3),
      },
      rntrc: known.rntrc,
      proprietario: ownerOf(known),
    };
  }
  // Carriers may have been registered with or without the hyphen, so both spellings are searched:
  // HNB4471 and HNB-4471.
  const written = [plate, plate.replace(/^(...)/, "$1-")];
  const carrier = context.records(PersonSchema).first({
    conditions: [{ fieldName: "carrier.vehicles[*].plate", operator: "IN", value: `'${written.join("','")}'` }],
  });
  // The query finds the carrier, not the row, and a carrier can have several vehicles. The row is
  // found by comparing plates without punctuation and in capitals.
  const vehicle = carrier?.carrier?.vehicles?.find(
    (row) => (row.plate ?? "").replace(/\W/g, "").toUpperCase() === plate,
  );
  // An unknown plate gives an empty answer and not an error, so the form can be filled in by hand.
  return vehicle ? { veiculo: { placa: plate, uf: vehicle.uf }, rntrc: vehicle.rntc } : {};
});

// The newest manifest serves as the model, whatever its state. Without one, nothing is proposed,
// not even the form of emission.
rule(method.getDefaultValues, (_request, context) => {
  const last = manifests(context).first({ orderBy: [{ fieldName: "createdAt", direction: "DESC" }] });
  if (!last) return {};
  const { tipoEmitente, modalidade, ufCarregamento, codigoUnidade, rodoviario } = last;
  // What the owner of a hired truck is says nothing of the next trip.
  const tipoTransportador = rodoviario?.tracaoProprietarioNome ? 0 : last.tipoTransportador;
  // Always propose normal emission: contingency has to be chosen each time.
  return { formaEmissao: NORMAL_EMISSION, tipoEmitente, modalidade, ufCarregamento, codigoUnidade, tipoTransportador };
});

// --- Printing and sending

rule(method.imprimir, async ({ id = "" }, context) => ({
  response: await reportAnswer(context, {
    modulo: noteKinds.mdfe.report,
    data: damdfeData(context, manifests(context).get(id)),
  }),
}));

/**
 * The XML is read through whole, so an imported manifest gives the received file and one issued
 * here the authorised file. A manifest without either is refused, and a draft can't be sent out.
 */
function xmlFile(context: Context, mdfe: MdfeJson): MailFile {
  const xml = whole(context, mdfe).xmlAutorizacao;
  if (!xml) throw invalid(`O ${labelOf(mdfe)} está ${mdfe.situacao} e não tem XML.`);
  return { name: `${damdfeName(mdfe)}.xml`, contentType: "application/xml", content: Buffer.from(xml) };
}

// Writes the outcome of each sending into the manifest's history. It doesn't ask demandOpen,
// because manifests are sent once they are authorised, when their form is locked.
noteSending("mdfe", (context, id, { channel, address, reason }) => {
  const current = manifests(context).find(id);
  // The manifest may have been deleted between sending and outcome; then there is nothing to write
  // to.
  if (!current) return;
  const way = channel === "EMAIL" ? "e-mail" : "WhatsApp";
  const word = reason ? `o ${way} para ${address} falhou: ${reason}` : `enviado por ${way} para ${address}`;
  const line = `${formatDatetime(new Date(), "DD/MM/YYYY HH:mm")}: ${word}`;
  // The filter drops a missing history, so the first line isn't preceded by an empty one. The
  // record is read just above, so earlier lines are kept.
  keepManifest(context, { ...current, historico: [current.historico, line].filter(Boolean).join("\n") });
});

rule(method.enviaEmailWhatsapp, async ({ id = "", ...to }: EnviaEmailWhatsappRequestJson, context) => {
  const mdfe = manifests(context).get(id);
  // Fetched before the link is made and anything is sent, so a manifest without XML stops the call
  // here.
  const xml = xmlFile(context, mdfe);
  const link = publicAddress(publicPath(context, id));
  const documents = {
    kind: "mdfe" as const,
    ids: [id],
    numbers: String(mdfe.numero),
    total: mdfe.valorCarga ?? 0,
    link,
    // A function, so the PDF is made only when the files are asked for.
    files: async () => [xml, await damdfePdf(context, mdfe)],
  };
  return { whatsappWebMessage: await sendDocuments(context, documents, to), publicDownloadLink: link };
});

// Serves people without a login. The context, and with it the company, comes from the token and
// not from a user.
rule(method.abreLinkDownload, async ({ token = "", tipo }, { store }) => {
  const { context, data } = openManifestLink(store, token);
  // The id is taken from what the token holds, so a link can't be turned to another manifest by
  // changing the request.
  const mdfe = manifests(context).get(data.id);
  const org = context.orgs.get(context.orgId);
  // Only these fields go out to the public. Drivers, vehicle and value are left out, so add a
  // field here only if anyone with the link may see it.
  const { id, numero, serie, chave, ufCarregamento, ufDescarregamento, dataHoraEmissao, situacao } = mdfe;
  // Without a known tipo, no file is made, and the answer just describes the manifest. The PDF is
  // made only when it is asked for.
  const file =
    tipo === "TIPO_ARQUIVO_LINK_DOWNLOAD_XML"
      ? xmlFile(context, mdfe)
      : tipo === "TIPO_ARQUIVO_LINK_DOWNLOAD_PDF"
        ? await damdfePdf(context, mdfe)
        : undefined;
  return {
    empresa: companyName(org),
    logo: org.logoLink,
    mdfe: {
      id,
      numero,
      serie,
      chave,
      ufCarregamento,
      ufDescarregamento,
      dataHoraEmissao,
      cancelado: situacao === "CANCELADO",
    },
    arquivo: file && {
      nome: file.name,
      contentType: file.contentType,
      conteudo: Buffer.from(file.content).toString("base64"),
    },
  };
});

rule(method.explainRejection, ({ id = "", aiIntegrationId }, context) => {
  const mdfe = manifests(context).get(id);
  // The last rejection is the one explained. If there is none, code and message are undefined.
  const { cstat, mensagem } = mdfe.rejeicoes?.at(-1) ?? {};
  return explain(context, `O ${labelOf(mdfe)}`, { codigo: cstat, mensagem }, aiIntegrationId);
});

/** Refuses to cancel a note that is on the road in an open manifest. */
beforeCancellingNote((context, { chave, ...note }) => {
  // PENDENTE blocks as well, because the authority may have accepted the manifest although its
  // answer hasn't arrived. Drafts and rejected manifests don't block. The key is compared with
  // each note at each place of unloading.
  const manifest = manifests(context).first({
    match: { situacao: ["AUTORIZADO", "PENDENTE"], "descarregamentos[*].nfes[*].chave": chave },
  });
  if (manifest)
    throw invalid(
      `A ${noteLabel(note)} viaja no ${labelOf(manifest)}, que está em aberto. Encerre ou cancele o manifesto antes.`,
    );
  // The same holds for a lading that refers to the note, in its own two states. Manifests are
  // looked at first, so if both exist, the manifest is the one named.
  const lading = ladings(context).first({
    match: { situacao: [STATE.authorised, STATE.pending], "documentosReferenciados[*].chave": chave },
  });
  if (lading)
    throw invalid(
      `A ${noteLabel(note)} viaja com o ${ladingLabel(lading)}. Cancele o conhecimento de transporte antes.`,
    );
});
