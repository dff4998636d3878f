/** Bills of lading at the authority: issued, corrected and cancelled once. */
import type { CteJson } from "#schema/cte/cte_pb.js";
import { MdfeSchema } from "#schema/mdfe/mdfe_pb.js";
import { STATE, stateOf } from "../../../src/modules/transport/shared/ladingCodes.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { everyMinute } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { quietly } from "../nfe/shared/emission.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepXml, readXmlFile } from "../nfe/shared/xmlFiles.ts";
import { proofSigner, signerOf } from "../settings/shared/installedCertificate.ts";
import { defineDispatch } from "./dispatch.ts";
import { ladingAuthority, judgeLading, type LadingRequest } from "./ladingAuthority.ts";
import { ladingFaults } from "./ladingChecks.ts";
import { CTE, signedLading } from "./ladingDocument.ts";
import { computed, demandAuthorised, keepLading, labelOf, ladings, outsiderOf, rejection } from "./ladings.ts";
import { eventXml, keyOf, withProtocol, type Verdict } from "./layout.ts";
import { nextNumber } from "./shared/numbers.ts";

export const xmlOf = (
  { store, orgId }: Context,
  { chave = "" }: CteJson,
  kind: "sent" | "authorised" | "cancelled" | "received" = "authorised",
): string => readXmlFile(store, orgId, kind, chave);

/** Refuses with everything that is missing. */
export function demandNone(faults: readonly string[]): void {
  if (faults.length)
    throw new Refusal(
      400,
      "INCONSISTENT",
      faults[0]!,
      faults.map((reason) => ({ reason })),
    );
}

function start(context: Context, id: string, at = new Date().toISOString()): CteJson {
  const stored = ladings(context).get(id);
  if (stored.situacao === STATE.pending || stored.situacao === STATE.authorised || stored.situacao === STATE.cancelled)
    return stored;
  const issuer = issuerOf(context);
  const signer = signerOf(context);
  const cte = computed(stored, issuer, stored);
  const outsider = outsiderOf(context, cte);
  demandNone(ladingFaults(cte, issuer, Boolean(signer), outsider));
  const serie = Number(cte.serie) || 1;
  const numero = Number(cte.numero) || nextNumber(context, "cteConfig", serie);
  const chave = keyOf(issuer, { model: noteKinds.cte.model, series: serie, number: numero, at, before: stored.chave });
  const ready: CteJson = { ...cte, serie, numero, chave, dataEmissao: at, situacao: STATE.pending };
  keepXml(context.store, context.orgId, "sent", chave, signedLading(ready, issuer, signer!, outsider));
  return keepLading(context, ready, { version: true });
}

const dispatch = defineDispatch<CteJson, LadingRequest, Verdict>({
  name: "cte",
  counterpart: ladingAuthority,
  find: (context, id) => ladings(context).get(id),
  isPending: ({ situacao }) => situacao === STATE.pending,
  start,
  matterOf: ({ chave = "" }) => chave,
  requestOf: (context, cte) => ({ kind: "lading", xml: xmlOf(context, cte, "sent"), at: cte.dataEmissao }),
  settle(context, cte, { answer, refused }) {
    if (refused)
      return keepLading(
        context,
        {
          ...cte,
          situacao: STATE.rejected,
          rejeicoes: [...(cte.rejeicoes ?? []), rejection(refused.code, refused.text)],
        },
        { version: true },
      );
    const { chave = "" } = cte;
    keepXml(
      context.store,
      context.orgId,
      "authorised",
      chave,
      withProtocol(xmlOf(context, cte, "sent"), CTE, chave, answer),
    );
    return keepLading(
      context,
      { ...cte, situacao: STATE.authorised, protocolo: answer.protocol, rejeicoes: [] },
      { version: true },
    );
  },
  reopen: (context, cte) =>
    keepLading(context, { ...cte, situacao: cte.rejeicoes?.length ? STATE.rejected : STATE.typed }),
});

export const { followUp, settleAll: settleLadings } = dispatch;
const DOWN = "A SEFAZ está fora do ar. O CT-e não foi enviado: tente de novo em alguns minutos.";

/** The record as it then stands; a rejection is refused with its code and text. */
export async function issueLading(context: Context, id: string): Promise<CteJson> {
  const cte = await dispatch.issue(context, id);
  if (cte.situacao === STATE.rejected) {
    const { cstat, mensagem } = cte.rejeicoes!.at(-1)!;
    throw new Refusal(400, "REJECTED", `Rejeicao ${cstat}: ${mensagem}`);
  }
  if (cte.situacao === STATE.typed) throw invalid(DOWN);
  if (cte.situacao === STATE.cancelled)
    throw invalid(`O ${labelOf(cte)} está ${stateOf(cte.situacao)!.label.toUpperCase()}.`);
  return cte;
}

/** As of a day in the past, for sample data alone. */
export function issueSampleLading(context: Context, id: string, at: string): CteJson {
  context.transaction(() => start(context, id, at));
  return dispatch.issueAtOnce(context, id, (request) => judgeLading(context, request));
}

// --- Afterwards

const CANCEL = "110111";
const CORRECT = "110110";
/** Cancellations on their way, by the record's id. */
const ASKED = "gateway.Transport.cteCancellation";
const forget = ({ store }: Context, id: string): void => void (store.get(ASKED, "", id) && store.remove(ASKED, "", id));

function demandFree(context: Context, cte: CteJson): void {
  if (cte.correcoes?.length)
    throw invalid(`O ${labelOf(cte)} já foi corrigido, e por isso não pode mais ser cancelado.`);
  const manifests = context.records(MdfeSchema).list({
    match: { situacao: ["AUTORIZADO", "PENDENTE"], "descarregamentos[*].ctes[*].chave": cte.chave },
    limit: 1,
  });
  if (manifests.length)
    throw invalid(
      `O ${labelOf(cte)} viaja no MDF-e ${manifests[0]!.numero}, que está em aberto. Encerre ou cancele o manifesto antes.`,
    );
}

function cancelled(context: Context, id: string, typed: string, verdict: Verdict): CteJson {
  return context.transaction(() => {
    // After a lost answer another reason may have been typed: the first one was filed.
    const motivo = String(context.store.get(ASKED, "", id)?.data.motivo ?? typed);
    forget(context, id);
    const cte = ladings(context).get(id);
    if (cte.situacao === STATE.cancelled) return cte;
    const { chave = "", protocolo } = cte;
    const signer = proofSigner(context);
    const detail = { evCancCTe: { descEvento: "Cancelamento", nProt: protocolo, xJust: motivo } };
    if (signer)
      keepXml(
        context.store,
        context.orgId,
        "cancelled",
        chave,
        eventXml(
          { ...CTE, key: chave, type: CANCEL, sequence: 1, author: issuerOf(context).cnpj, detail },
          verdict,
          signer,
        ),
      );
    return keepLading(
      context,
      {
        ...cte,
        situacao: STATE.cancelled,
        cancelamento: { protocolo: verdict.protocol, motivo, dataHora: verdict.at },
      },
      { version: true },
    );
  });
}

const SILENT = "A SEFAZ não respondeu. Tente novamente em alguns instantes: nada é registrado duas vezes.";

/** What was decided counts; without an answer the user is told that he may ask again. */
async function ask(work: () => Promise<CteJson>): Promise<CteJson> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof NoAnswer) throw invalid(SILENT);
    throw error;
  }
}

const refuse = ({ code, text }: { code: string; text: string }): never => {
  throw new Refusal(400, "REJECTED", `Rejeicao ${code}: ${text}`);
};

export async function cancelLading(context: Context, id: string, reason: string): Promise<CteJson> {
  const cte = ladings(context).get(id);
  if (cte.situacao === STATE.cancelled) return cte;
  demandAuthorised(cte, "cancelado");
  const motivo = reason.trim().replace(/\s+/g, " ");
  if (motivo.length < 15) throw invalid("O motivo deve ter de 15 a 120 caracteres.", "motivo");
  return ask(async () => {
    const { answer, refused } = await ladingAuthority.askOnce(context, `${CANCEL} ${cte.chave}`, () => {
      signerOf(context);
      demandFree(context, cte);
      context.store.put(ASKED, "", { id, data: { orgId: context.orgId, motivo } });
      return { kind: "cancel", key: cte.chave!, text: motivo };
    });
    if (answer) return cancelled(context, id, motivo, answer);
    forget(context, id);
    return refuse(refused);
  });
}

/** A cancellation whose answer was lost counts, though nobody asks for it again. */
export async function settleLadingCancellations(store: Store): Promise<void> {
  for (const { id, data } of store.list(ASKED, "")) {
    const context = new Context(store, { orgId: String(data.orgId) });
    await quietly(async () => {
      const decision = await ladingAuthority.find(context, `${CANCEL} ${ladings(context).get(id).chave}`);
      if (decision?.answer) cancelled(context, id, String(data.motivo), decision.answer);
      else forget(context, id);
    });
  }
}
everyMinute(settleLadingCancellations);

/** The last letter replaces those before it. Asked again with the same text after a lost answer, it is the same letter. */
export async function correctLading(context: Context, id: string, text: string): Promise<CteJson> {
  const cte = ladings(context).get(id);
  demandAuthorised(cte, "corrigido");
  const correcao = text.trim().replace(/\s+/g, " ");
  if (correcao.length < 15) throw invalid("Escreva a correção com 15 caracteres ou mais.", "correcao");
  const last = cte.correcoes?.at(-1);
  if (last?.correcao === correcao) return cte;
  const sequencia = (last?.sequencia ?? 0) + 1;
  return ask(async () => {
    const { answer, refused } = await ladingAuthority.askOnce(
      context,
      `${CORRECT} ${cte.chave} ${sequencia} ${correcao}`,
      () => {
        signerOf(context);
        return { kind: "correct", key: cte.chave!, text: correcao, sequence: sequencia };
      },
    );
    if (!answer) return refuse(refused);
    return context.transaction(() => {
      const current = ladings(context).get(id);
      if (current.correcoes?.some((row) => row.protocolo === answer.protocol)) return current;
      const { chave = "" } = current;
      const signer = proofSigner(context);
      const detail = {
        evCCeCTe: {
          descEvento: "Carta de Correcao",
          infCorrecao: { grupoAlterado: "compl", campoAlterado: "xObs", valorAlterado: correcao },
        },
      };
      if (signer)
        keepXml(
          context.store,
          context.orgId,
          "corrected",
          `${chave}-${sequencia}`,
          eventXml(
            { ...CTE, key: chave, type: CORRECT, sequence: sequencia, author: issuerOf(context).cnpj, detail },
            answer,
            signer,
          ),
        );
      return keepLading(
        context,
        {
          ...current,
          correcoes: [
            ...(current.correcoes ?? []),
            { id: newId(), sequencia, correcao, protocolo: answer.protocol, dataHora: answer.at },
          ],
        },
        { version: true },
      );
    });
  });
}
