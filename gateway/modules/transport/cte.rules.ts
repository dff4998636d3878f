/** The calls for bills of lading (CT-e). */
import { CteSchema, type CteJson } from "#schema/cte/cte_pb.js";
import { CteService, type ListCteRequestJson } from "#schema/cte/service_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import {
  normalizaEnum,
  openLading,
  optionsTomadorServico,
  STATE,
  stateOf,
} from "../../../src/modules/transport/shared/ladingCodes.ts";
import { demandSeen } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { explain } from "../nfe/shared/explain.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { dateConditions } from "./dates.ts";
import { dacteData } from "./dacte.ts";
import { ladingAuthority } from "./ladingAuthority.ts";
import { cancelLading, correctLading, followUp, issueLading, xmlOf } from "./ladingEmission.ts";
import { importLading } from "./ladingImport.ts";
import {
  changeLading,
  componentOf,
  demandNoTwin,
  demandOpen,
  labelOf,
  ladings,
  makeLading,
  referenceOf,
  withSuccessors,
} from "./ladings.ts";

const { method } = CteService;

/**
 * Completes a single CT-e for the page. The list call leaves the XML out, so only calls about one
 * record carry it. An imported CT-e has a received XML in place of an authorised one. Without a
 * cancellation, `cancelamento` stays empty instead of becoming an object with only an XML.
 */
const withXml = (context: Context, cte: CteJson): CteJson => ({
  ...withSuccessors(context, [cte])[0],
  xml: xmlOf(context, cte, "sent"),
  xmlAutorizacao: xmlOf(context, cte, cte.importado ? "received" : "authorised"),
  cancelamento: cte.cancelamento && { ...cte.cancelamento, xml: xmlOf(context, cte, "cancelled") },
});

/**
 * Turns the request's own shortcuts into filter conditions. The states become one "IN" with
 * commas: ["a", "b"] gives "a,b". An empty list adds no condition, as it means any state.
 */
function conditionsOf({ situacao = [], createdAtGte, createdAtLte }: ListCteRequestJson): FilterConditionJson[] {
  return [
    ...(situacao.length ? [{ fieldName: "situacao", operator: "IN" as const, value: situacao.join(",") }] : []),
    ...dateConditions("createdAt", createdAtGte, createdAtLte),
  ];
}

rule(method.list, (request, context) => {
  const { filter = {}, main, ids } = request;
  // Conditions from both sources apply together.
  const conditions = [...(filter.conditions ?? []), ...conditionsOf(request)];
  // The request's own `main` and `ids` win over those in the filter, but an empty text or list
  // falls back to them. Page and total use the same query, so they agree on what is counted.
  const query = { ...filter, main: main || filter.main, ids: ids?.length ? ids : filter.ids, conditions };
  return { cteList: withSuccessors(context, ladings(context).list(query)), total: ladings(context).count(query) };
});
rule(method.get, ({ id = "" }, context) => ({ cte: withXml(context, ladings(context).get(id)) }));
rule(method.create, ({ cte }, context) => {
  if (!cte) throw invalid("A chamada não traz o CT-e.", "cte");
  return { cte: makeLading(context, cte) };
});
/** Keeps the lists inside as they are, since they have calls of their own and the page may have older ones. */
rule(method.update, ({ id, cte = {}, updateMask }, context) => {
  // Works on the stored record that `changeLading` passes in. The two lists are put back after the
  // merge, so they win even if `updateMask` names them.
  const change = (stored: CteJson): CteJson => {
    const { documentosReferenciados, componentesPrestacao } = stored;
    return { ...changed(CteSchema, stored, cte, updateMask), documentosReferenciados, componentesPrestacao };
  };
  // The id may come beside the CT-e or inside it.
  return { cte: withXml(context, changeLading(context, id || cte.id, change, true)) };
});
// Search, check and deletion share one transaction, so the state that was checked is the one
// deleted.
rule(method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    const cte = ladings(context).find(id);
    // Done already, such as by a retry after a lost answer.
    if (!cte) return { success: true };
    // Must come before the deletion: if it throws, the record stays.
    demandOpen(cte);
    ladings(context).delete(id, hard);
    return { success: true };
  }),
);

// --- Lists inside a bill of lading

const gone = (what: string) => notFound(`Este ${what} não está mais no CT-e. Outra pessoa pode tê-lo excluído.`);

/** Replaces the row with this id, wherever it is in the list by now. */
function replaced<Row extends { id?: string }>(
  rows: readonly Row[] = [],
  id: string | undefined,
  row: Row,
  what: string,
): Row[] {
  // Searches by id, since a position known to the page may have shifted.
  const place = rows.findIndex((entry) => entry.id === id);
  // Needed because `with` counts negative positions from the end: -1 would overwrite the last row.
  if (place < 0) throw gone(what);
  // The id comes last, so the row keeps it even if the new contents bring another or none.
  return rows.with(place, { ...row, id });
}
/**
 * The new id comes after the spread and replaces any that the caller sent.
 */
const added = <Row extends { id?: string }>(rows: readonly Row[] = [], row: Row): Row[] => [
  ...rows,
  { ...row, id: newId() },
];
/**
 * An unknown id removes nothing, so a repeated deletion succeeds.
 */
const without = <Row extends { id?: string }>(rows: readonly Row[] = [], id?: string): Row[] =>
  rows.filter((row) => row.id !== id);

/**
 * On a change, `id` exempts the row itself, so saving it again with the same key passes. An
 * addition gives no id, and every row counts.
 */
function demandNew({ documentosReferenciados = [] }: CteJson, chave: string, id?: string): void {
  if (documentosReferenciados.some((document) => document.chave === chave && document.id !== id))
    throw invalid("Este documento já está no CT-e.", "documento.chave");
}

rule(method.addDocumentoReferenciado, ({ cteId, documento = {} }, context) => {
  // Built before `changeLading`, so a key refused here never reaches the record.
  const reference = referenceOf(documento.chave);
  const add = (cte: CteJson) => {
    // Checked inside the callback, against the same record that receives the new row.
    demandNew(cte, reference.chave);
    return { ...cte, documentosReferenciados: added(cte.documentosReferenciados, reference) };
  };
  return { cte: withXml(context, changeLading(context, cteId, add)) };
});
rule(method.updateDocumentoReferenciado, ({ cteId, id, documento = {} }, context) => {
  const reference = referenceOf(documento.chave);
  const change = (cte: CteJson) => {
    demandNew(cte, reference.chave, id);
    return { ...cte, documentosReferenciados: replaced(cte.documentosReferenciados, id, reference, "documento") };
  };
  return { cte: withXml(context, changeLading(context, cteId, change)) };
});
rule(method.deleteDocumentoReferenciado, ({ cteId, id }, context) => ({
  cte: withXml(
    context,
    changeLading(context, cteId, (cte) => ({
      ...cte,
      documentosReferenciados: without(cte.documentosReferenciados, id),
    })),
  ),
}));
// Unlike documents, components are not compared with each other, so two equal ones may stand side
// by side.
rule(method.addComponentePrestacao, ({ cteId, componente = {} }, context) => ({
  cte: withXml(
    context,
    changeLading(context, cteId, (cte) => ({
      ...cte,
      componentesPrestacao: added(cte.componentesPrestacao, componentOf(componente)),
    })),
  ),
}));
// A component deleted meanwhile ends in the "gone" error of `replaced`, rather than being added
// again.
rule(method.updateComponentePrestacao, ({ cteId, id, componente = {} }, context) => ({
  cte: withXml(
    context,
    changeLading(context, cteId, (cte) => ({
      ...cte,
      componentesPrestacao: replaced(cte.componentesPrestacao, id, componentOf(componente), "componente"),
    })),
  ),
}));
rule(method.deleteComponentePrestacao, ({ cteId, id }, context) => ({
  cte: withXml(
    context,
    changeLading(context, cteId, (cte) => ({ ...cte, componentesPrestacao: without(cte.componentesPrestacao, id) })),
  ),
}));

// --- Calls to the authority

const WAITS = "A SEFAZ ainda não respondeu. O sistema consulta sozinho, e o CT-e não é emitido duas vezes.";

/** The members that say who ships what, from where to where, and at what price. */
const contentsOf = ({ tomador, remetente, destinatario, documentosReferenciados = [], ...cte }: CteJson) => ({
  payer: normalizaEnum(tomador?.servico, optionsTomadorServico),
  parties: [remetente, destinatario].map((party) => [party?.nome, party?.documento, party?.endereco, party?.cidade]),
  notes: documentosReferenciados.map(({ chave }) => chave),
  places: [cte.municipioInicioCodigo, cte.municipioFimCodigo],
  price: toCents(cte.valorPrestacao),
});

rule(method.emitir, async ({ id = "", visto, maisUm }, context) => {
  const stored = ladings(context).get(id);
  // `visto` is what the user had on screen. The comparison applies only while the CT-e is open; in
  // any other state the call goes straight to `issueLading`.
  if (visto && openLading(stored.situacao)) {
    // `contentsOf` limits the comparison to payer, parties, documents, places and price, so a
    // change elsewhere does not stop the emission. `now` describes the stored version for the
    // message.
    demandSeen(stored, visto, contentsOf, {
      what: "O CT-e",
      now: `${stored.tomador?.nome || "ninguém"}, ${formataDinheiro(stored.valorPrestacao)}`,
    });
    // `maisUm` says that the user wants another CT-e like an earlier one, so the check for a twin
    // is left out.
    if (!maisUm) demandNoTwin(context, stored);
  }
  const cte = await issueLading(context, id);
  // A pending CT-e is a normal answer, not an error: the page gets the record with the text that
  // asks it to wait.
  return {
    cte: withXml(context, cte),
    mensagem: cte.situacao === STATE.pending ? WAITS : `${labelOf(cte)} autorizado com sucesso!`,
  };
});
// The success text is built only after the cancellation returns; if that throws, the error reaches
// the caller instead.
rule(method.cancelar, async ({ id = "", motivo = "" }, context) => {
  const cte = await cancelLading(context, id, motivo);
  return { cte: withXml(context, cte), mensagem: `${labelOf(cte)} cancelado com sucesso!` };
});
rule(method.corrigir, async ({ id = "", correcao = "" }, context) => {
  const cte = await correctLading(context, id, correcao);
  return { cte: withXml(context, cte), mensagem: `Correção do ${labelOf(cte)} registrada na SEFAZ.` };
});

// Asks the authority for the current state. `known` is read first, so that there is still a record
// to answer with when the authority is silent.
rule(method.consultaProtocolo, async ({ id = "" }, context) => {
  const answer = (cte: CteJson, mensagem: string) => ({
    protocolo: cte.protocolo,
    situacao: stateOf(cte.situacao)?.label,
    mensagem,
  });
  const known = ladings(context).get(id);
  // Without a key there is nothing to ask about.
  if (!known.chave) throw invalid("O CT-e ainda não foi enviado à SEFAZ.");
  try {
    const cte = await followUp(context, id);
    // The latest rejection is the last in the list. Without any, the message is empty.
    return answer(cte, cte.rejeicoes?.at(-1)?.mensagem ?? "");
  } catch (error) {
    // Only a missing answer becomes the waiting text; other errors pass on.
    if (!(error instanceof NoAnswer)) throw error;
    return answer(known, WAITS);
  }
});

/** Checks whether the authority answers, with a query for an id that does not exist. */
rule(method.getWsStatus, async (_request, context) => {
  // The result of the query is ignored: that it returns at all shows that the service answers.
  try {
    await ladingAuthority.find(context, "status");
    return { status: "107", mensagem: "Servico em Operacao" };
  } catch (error) {
    // An error of another kind says nothing about the service being down, so it is passed on.
    if (!(error instanceof NoAnswer)) throw error;
    return { status: "108", mensagem: "Servico Paralisado Momentaneamente (curto prazo)" };
  }
});

rule(method.importarXml, ({ xml = "" }, context) => ({ cte: withXml(context, importLading(context, xml)) }));

// Prints from the stored record, so changes not yet saved on the page do not appear.
rule(method.imprimir, async ({ id = "" }, context) => ({
  response: await reportAnswer(context, {
    modulo: noteKinds.cte.report,
    data: dacteData(context, ladings(context).get(id)),
  }),
}));

rule(method.explainRejection, ({ id = "", aiIntegrationId }, context) => {
  const cte = ladings(context).get(id);
  // Takes the latest rejection. Without one, the empty object leaves code and message undefined
  // instead of failing here.
  const { cstat, mensagem } = cte.rejeicoes?.at(-1) ?? {};
  return explain(context, `O ${labelOf(cte)}`, { codigo: cstat, mensagem }, aiIntegrationId);
});
