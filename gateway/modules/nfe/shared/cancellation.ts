/** Cancels authorised notes within the authority's deadline. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { DEBT } from "../../../../src/modules/nfe/shared/debtNews.ts";
import { noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../../core/context.ts";
import { defineSteps } from "../../../core/dispatch.ts";
import { invalid, unlessRefused } from "../../../core/errors.ts";
import { proofSigner, signerOf } from "../../settings/shared/installedCertificate.ts";
import { EVENT, sefaz, type AuthorityRequest, type Verdict } from "./authority.ts";
import { cancellationXml } from "../eventXml.ts";
import { issuerOf } from "./issuer.ts";
import { keepNote, labelOf, noteEvent, notes, orNoted } from "./notes.ts";
import { addsToSales } from "./noteDebts.ts";
import { tellOrders } from "./orders.ts";
import { beforeReturning, demandNoReturn } from "./returns.ts";
import { returnStock } from "./stock.ts";
import { withoutSupplierCredit } from "./supplierCredits.ts";
import { keepXml } from "./xmlFiles.ts";

const HOUR = 3_600_000;

/** Whether the deadline is over, after which only a return is possible. */
export const isTooLate = (note: NfeJson, now = Date.now()): boolean =>
  note.situacao === "AUTORIZADA" &&
  !(now - Date.parse(note.dataHoraAutorizacao ?? "") <= noteKind(note.tipo).cancelHours * HOUR);

/** Whether the note can no longer be cancelled, because of the deadline or of what has happened to its goods. */
export const isFinal = (context: Context, note: NfeJson): boolean =>
  isTooLate(note) || unlessRefused(() => check(context, note) ?? true) === undefined;

/** Requires a reason of 15 to 255 characters. */
export function demandReason(reason = "", field = "motivo"): string {
  const text = reason.trim().replace(/\s+/g, " ");
  if (text.length < 15 || text.length > 255) throw invalid("O motivo deve ter de 15 a 255 caracteres.", field);
  return text;
}

const checks: ((context: Context, note: NfeJson) => void)[] = [];
/** Registers a check that can refuse to cancel a note, such as one whose taxes were refunded in another way. */
export const beforeCancellingNote = (check: (typeof checks)[number]): void => void checks.push(check);

function check(context: Context, note: NfeJson): void {
  for (const refuse of checks) refuse(context, note);
}

interface Cancellation {
  reason: string;
  /** Key of the consumer note that was issued offline in its place. With it the authority takes a late cancellation, too. */
  substitute?: string;
}
const typeOf = ({ substitute }: Cancellation): string => (substitute ? EVENT.substitute : EVENT.cancel);

function cancelled(context: Context, note: NfeJson, step: Cancellation, verdict: Verdict): NfeJson {
  const event = noteEvent(context, typeOf(step), step.substitute ? "Cancelamento por substituição" : "Cancelamento", {
    protocolo: verdict.protocol,
    dataHoraEvento: verdict.at,
  });
  // Check again: a return may have refunded the note's taxes meanwhile, which go on counting then.
  const checked = addsToSales(note)
    ? orNoted(context, note, () => check(context, note), DEBT, "Os impostos somados à venda continuam a valer: ")
    : note;
  const undone = withoutSupplierCredit(context, checked);
  const kept = keepNote(
    context,
    {
      ...undone,
      situacao: "CANCELADA",
      motivoCancelamento: step.reason,
      protocoloCancelamento: verdict.protocol,
      dataHoraCancelamento: verdict.at,
      eventos: [...(undone.eventos ?? []), event],
    },
    { version: true },
  );
  // A dry run has no protocol, and stores no file.
  const signer = verdict.protocol ? proofSigner(context) : undefined;
  if (signer)
    keepXml(
      context.store,
      context.orgId,
      "cancelled",
      kept.chave!,
      cancellationXml(kept, step, issuerOf(context).cnpj, verdict, signer),
    );
  returnStock(context, kept);
  return tellOrders(context, notes(context).get(kept.id!));
}

function demandAuthorised(note: NfeJson): void {
  if (note.situacao !== "AUTORIZADA")
    throw invalid(`A ${labelOf(note)} está ${note.situacao}. Só uma nota AUTORIZADA pode ser cancelada.`);
}

const steps = defineSteps<NfeJson, Cancellation, AuthorityRequest, Verdict>({
  name: "gateway.NfeCancellation",
  counterpart: sefaz,
  find: (context, id) => notes(context).get(id),
  idempotencyKeyOf: ({ chave }, step) => `${typeOf(step)} ${chave}`,
  start(context, note, step) {
    demandAuthorised(note);
    demandNoReturn(context, note);
    check(context, note);
    // Check the certificate before the authority is called.
    signerOf(context);
    return { kind: "event", type: typeOf(step), key: note.chave!, ...step, author: issuerOf(context).cnpj };
  },
  settle: cancelled,
  busy: (note) =>
    `O cancelamento da ${labelOf(note)} ainda espera a resposta da SEFAZ. Tente novamente em alguns instantes.`,
  silent: "A SEFAZ não respondeu ao cancelamento. Tente novamente em alguns instantes: ele não é feito duas vezes.",
});

export const { settleAll: settleCancellations } = steps;
export const isNoteBeingCancelled = (context: Context, id?: string): boolean => Boolean(steps.underWay(context, id));
/** Refuses steps that conflict with a running cancellation. */
export const demandNoCancellation = (context: Context, { id = "" }: NfeJson): void => steps.demandNone(context, id);

/** Cancelling returns the goods, so no note of return is needed. */
beforeReturning(demandNoCancellation);

const cancelTerm = (hours: number) => (hours < 1 ? `${hours * 60} minutos` : `${hours} horas`);

/** Dry run of a cancellation: makes all checks and the changes that follow, which the caller rolls back. */
export function rehearseCancellation(context: Context, note: NfeJson, reason: string): void {
  if (isTooLate(note))
    throw invalid(
      `A ${labelOf(note)} não pode mais ser cancelada: a SEFAZ aceita o cancelamento por ${cancelTerm(noteKind(note.tipo).cancelHours)}. Faça uma devolução.`,
    );
  const at = new Date().toISOString();
  steps.rehearse(context, note.id!, { reason }, { cstat: "135", text: "", protocol: "", at });
}

/** Cancels a note at the authority, and returns the stock that it has moved. A retry after a lost answer continues. */
export async function cancelNote(context: Context, id: string, reason?: string, substitute?: string): Promise<NfeJson> {
  const note = notes(context).get(id);
  if (note.situacao === "CANCELADA") return note;
  demandAuthorised(note);
  return steps.take(context, id, {
    reason: demandReason(reason, "motivoCancelamento"),
    ...(substitute && { substitute }),
  });
}
