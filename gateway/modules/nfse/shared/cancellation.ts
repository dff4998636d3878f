/** Cancelling an authorised note of services, and putting another one in its place. */
import type { CodigoCancelamentoJson, NfseJson } from "#schema/nfse/nfse_pb.js";
import type { CodigoMotivoSubstituicaoJson } from "#schema/nfse/service_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { situationLabel } from "../../../../src/modules/nfse/shared/situations.ts";
import { Context } from "../../../core/context.ts";
import { NoAnswer } from "../../../core/counterparts.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { everyMinute } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";
import { demandReason } from "../../nfe/shared/cancellation.ts";
import { quietly } from "../../nfe/shared/emission.ts";
import { signerOf } from "../../settings/shared/installedCertificate.ts";
import { cityHall, type CityHallVerdict } from "./cityHall.ts";
import { afterDecision, issueNote } from "./emission.ts";
import { computed, keepNote, labelOf, makeNote, notes, withHeader, completed } from "./notes.ts";
import { tellOrders } from "./orders.ts";

/** Notes whose cancellation is on its way, by their id; one list for the whole installation. */
const ASKED = "gateway.NfseCancellation";
const forget = ({ store }: Context, id: string): void => void (store.get(ASKED, "", id) && store.remove(ASKED, "", id));

export const cancellationCodes: Readonly<Record<CodigoCancelamentoJson, string>> = {
  CODIGO_CANCELAMENTO_NAO_ESPECIFICADO: "",
  CODIGO_CANCELAMENTO_ERRO_EMISSAO: "1",
  CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO: "2",
  CODIGO_CANCELAMENTO_OUTROS: "9",
};

type Reason = { codigo: CodigoCancelamentoJson; motivo: string };

function demandAuthorised(note: NfseJson, verb: string): void {
  if (note.situacao !== "SITUACAO_AUTORIZADA")
    throw invalid(`A ${labelOf(note)} está ${situationLabel(note.situacao)}. Só uma nota AUTORIZADA pode ser ${verb}.`);
}

const afterCancelling: ((context: Context, note: NfseJson) => void)[] = [];
/** What else a cancelled note takes back, in the same transaction. */
export const followCancellations = (follow: (typeof afterCancelling)[number]): void =>
  void afterCancelling.push(follow);

function cancelled(context: Context, id: string, { codigo, motivo }: Reason, verdict: CityHallVerdict): NfseJson {
  return context.transaction(() => {
    forget(context, id);
    const note = notes(context).get(id);
    if (note.situacao === "SITUACAO_CANCELADA") return note;
    const kept = keepNote(
      context,
      { ...note, situacao: "SITUACAO_CANCELADA", cancelamento: { codigo, motivo, dataHora: verdict.at } },
      { version: true },
    );
    for (const follow of afterCancelling) follow(context, kept);
    tellOrders(context, kept);
    return kept;
  });
}

/** Cancels the note at the city hall. Asked again after a lost answer, it goes on. */
export async function cancelNote(
  context: Context,
  id: string,
  codigo: CodigoCancelamentoJson | undefined,
  reason?: string,
): Promise<NfseJson> {
  const note = notes(context).get(id);
  if (note.situacao === "SITUACAO_CANCELADA") return note;
  demandAuthorised(note, "cancelada");
  if (!codigo || !cancellationCodes[codigo]) throw invalid("Escolha o motivo do cancelamento.", "codigoCancelamento");
  const motivo = demandReason(reason, "motivoCancelamento");
  try {
    const { answer, refused } = await cityHall.askOnce(context, `cancelamento ${note.chaveAcesso}`, () => {
      // An expired certificate refuses before the city hall is asked.
      signerOf(context);
      if (replacementOf(context, id)?.situacao === "SITUACAO_PROCESSANDO")
        throw invalid(`A ${labelOf(note)} está sendo substituída. Espere a resposta da prefeitura.`);
      context.store.put(ASKED, "", { id, data: { orgId: context.orgId, codigo, motivo } });
      return { kind: "cancel", chave: note.chaveAcesso!, codigo: cancellationCodes[codigo], motivo };
    });
    if (answer) return cancelled(context, id, { codigo, motivo }, answer);
    forget(context, id);
    throw new Refusal(400, "REJECTED", `${refused.code}: ${refused.text}`);
  } catch (error) {
    if (!(error instanceof NoAnswer)) throw error;
    throw invalid(
      "A prefeitura não respondeu ao cancelamento. Tente novamente em alguns instantes: ele não é feito duas vezes.",
    );
  }
}

/** What the city hall did with a cancellation whose answer was lost counts, though nobody asks for it again. */
export async function settleCancellations(store: Store): Promise<void> {
  for (const { id, data } of store.list(ASKED, "")) {
    const context = new Context(store, { orgId: String(data.orgId) });
    await quietly(async () => {
      const decision = await cityHall.find(context, `cancelamento ${notes(context).get(id).chaveAcesso}`);
      if (decision?.answer) cancelled(context, id, data as unknown as Reason, decision.answer);
      else forget(context, id);
    });
  }
}
everyMinute(settleCancellations);

// --- Replacing

const replacementCodes: Readonly<Record<CodigoMotivoSubstituicaoJson, string>> = {
  CODIGO_MOTIVO_SUBSTITUICAO_NAO_ESPECIFICADO: "",
  CODIGO_MOTIVO_SUBSTITUICAO_DESENQUADRAMENTO_SIMPLES: "01",
  CODIGO_MOTIVO_SUBSTITUICAO_ENQUADRAMENTO_SIMPLES: "02",
  CODIGO_MOTIVO_SUBSTITUICAO_INCLUSAO_IMUNIDADE_ISENCAO: "03",
  CODIGO_MOTIVO_SUBSTITUICAO_EXCLUSAO_IMUNIDADE_ISENCAO: "04",
  CODIGO_MOTIVO_SUBSTITUICAO_REJEICAO_TOMADOR: "05",
  CODIGO_MOTIVO_SUBSTITUICAO_OUTROS: "99",
};

/** The note that is to take its place: a second try mends that one instead of making another. */
const replacementOf = (context: Context, id: string): NfseJson | undefined =>
  notes(context).first({
    match: {
      "notaSubstituta.nfseIdSubstituida": id,
      situacao: ["SITUACAO_DIGITADA", "SITUACAO_INCONSISTENTE", "SITUACAO_REJEITADA", "SITUACAO_PROCESSANDO"],
    },
  });

export interface Replacing {
  id: string;
  /** Its contents alone count; number, state and key are its own. */
  contents: NfseJson;
  codigo?: CodigoMotivoSubstituicaoJson;
  motivo?: string;
}

/** What a customer would notice, of two notes. */
const facts = ({ total, impostos, tomador, dataCompetencia, obs, servicos = [] }: NfseJson): string =>
  JSON.stringify([
    total,
    impostos?.valorLiquido,
    tomador?.nome,
    tomador?.cpfCnpj,
    dayOf(dataCompetencia!),
    obs ?? "",
    servicos.map((item) => [
      item.servicoNome,
      item.quantidade,
      item.valorUnitario,
      item.codigoTributacaoNacional,
      item.obs ?? "",
    ]),
  ]);

export async function replaceNote(
  context: Context,
  { id, contents, codigo, motivo }: Replacing,
): Promise<{ original: NfseJson; next: NfseJson }> {
  const reason = demandReason(motivo, "descricaoMotivo");
  if (!codigo || !replacementCodes[codigo]) throw invalid("Escolha o motivo da substituição.", "codigoMotivo");
  const next = context.transaction(() => {
    const original = notes(context).get(id);
    const begun = replacementOf(context, id);
    const servicos = contents.servicos?.map((item) => completed(context, { ...item, id: "" }));
    if (begun?.situacao === "SITUACAO_PROCESSANDO") {
      if (facts(computed(context, { ...withHeader(begun, contents), servicos })) === facts(begun)) return begun;
      throw invalid(
        `A nova nota já está na prefeitura, no valor de ${formataDinheiro(begun.total)}, e não muda mais. Espere a resposta; depois, ela mesma pode ser substituída.`,
      );
    }
    // Asked again after a lost answer, with what is done already.
    const made =
      original.situacao === "SITUACAO_SUBSTITUIDA"
        ? notes(context).find(original.notaSubstituida?.nfseIdSubstituta ?? "")
        : undefined;
    if (made && facts(computed(context, { ...withHeader(made, contents), servicos })) === facts(made)) return made;
    demandAuthorised(original, "substituída");
    if (context.store.get(ASKED, "", id))
      throw invalid(`O cancelamento da ${labelOf(original)} ainda espera a resposta da prefeitura.`);
    const notaSubstituta: NfseJson["notaSubstituta"] = {
      eSubstituidora: true,
      nfseIdSubstituida: id,
      numeroNfseSubstituida: original.numero,
      chaveNotaSubstituida: original.chaveAcesso,
      motivoSubstituicao: reason,
      codigoMotivo: replacementCodes[codigo],
    };
    if (!begun) return makeNote(context, { ...contents, servicos, notaSubstituta, origens: original.origens });
    return keepNote(context, computed(context, { ...withHeader(begun, contents), notaSubstituta, servicos }));
  });
  const issued = next.situacao === "SITUACAO_AUTORIZADA" ? next : await issueNote(context, next.id!);
  return { original: notes(context).get(id), next: issued };
}

/** Once the new note is authorised, the old one has none of its own any more; each names the other. */
afterDecision((context, note) => {
  const { eSubstituidora, nfseIdSubstituida = "" } = note.notaSubstituta ?? {};
  const original =
    eSubstituidora && note.situacao === "SITUACAO_AUTORIZADA" ? notes(context).find(nfseIdSubstituida) : undefined;
  if (!original) return;
  const notaSubstituida = {
    nfseIdSubstituta: note.id,
    chaveNfseSubstituta: note.chaveAcesso,
    numeroNfseSubstituta: note.numero,
    dataSubstituicao: note.rps?.dataHoraProcessamento,
  };
  const replaced = keepNote(
    context,
    { ...original, situacao: "SITUACAO_SUBSTITUIDA", notaSubstituida },
    { version: true },
  );
  for (const follow of afterCancelling) follow(context, replaced);
});
