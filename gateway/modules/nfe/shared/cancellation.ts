/** Cancelling an authorised note, while the authority still allows it. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { Context } from "../../../core/context.ts";
import { NoAnswer } from "../../../core/counterparts.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { everyMinute } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";
import { proofSigner, signerOf } from "../../settings/shared/installedCertificate.ts";
import { EVENT, sefaz, type Verdict } from "./authority.ts";
import { quietly } from "./emission.ts";
import { cancellationXml } from "../eventXml.ts";
import { issuerOf } from "./issuer.ts";
import { keepNote, labelOf, noteEvent, notes } from "./notes.ts";
import { tellOrders } from "./orders.ts";
import { beforeReturning, demandNoReturn } from "./returns.ts";
import { returnStock } from "./stock.ts";
import { withoutSupplierCredit } from "./supplierCredits.ts";
import { withoutSurcharges } from "./surcharges.ts";
import { keepXml } from "./xmlFiles.ts";

const HOUR = 3_600_000;

/** Afterwards a return takes its place. */
export const isTooLate = (note: NfeJson, now = Date.now()): boolean =>
  note.situacao === "AUTORIZADA" &&
  !(now - Date.parse(note.dataHoraAutorizacao ?? "") <= noteKind(note.tipo).cancelHours * HOUR);

/** The authority wants 15 to 255 characters. */
export function demandReason(reason = "", field = "motivo"): string {
  const text = reason.trim().replace(/\s+/g, " ");
  if (text.length < 15 || text.length > 255) throw invalid("O motivo deve ter de 15 a 255 caracteres.", field);
  return text;
}

const checks: ((context: Context, note: NfeJson) => void)[] = [];
/** Refuses to cancel a note, such as one whose taxes the customer got back another way. */
export const beforeCancellingNote = (check: (typeof checks)[number]): void => void checks.push(check);

function check(context: Context, note: NfeJson): void {
  for (const refuse of checks) refuse(context, note);
}

/** Notes whose cancellation is on its way, by their id; one list for the whole installation. */
const ASKED = "gateway.NfeCancellation";
const forget = ({ store }: Context, id: string): void => void (store.get(ASKED, "", id) && store.remove(ASKED, "", id));

/** The cancellation gives everything back by itself. */
beforeReturning(({ store }, note) => {
  if (store.get(ASKED, "", note.id!))
    throw invalid(
      `O cancelamento da ${labelOf(note)} ainda espera a resposta da SEFAZ. Tente novamente em alguns instantes.`,
    );
});

function cancelled(context: Context, id: string, motivoCancelamento: string, verdict: Verdict): NfeJson {
  return context.transaction(() => {
    forget(context, id);
    const note = notes(context).get(id);
    if (note.situacao === "CANCELADA") return note;
    const event = noteEvent(context, EVENT.cancel, "Cancelamento", {
      protocolo: verdict.protocol,
      dataHoraEvento: verdict.at,
    });
    // Meanwhile a return may have given back what this would give back again.
    const undone = withoutSupplierCredit(
      context,
      withoutSurcharges(context, note, () => check(context, note)),
    );
    const kept = keepNote(
      context,
      {
        ...undone,
        situacao: "CANCELADA",
        motivoCancelamento,
        protocoloCancelamento: verdict.protocol,
        dataHoraCancelamento: verdict.at,
        eventos: [...(undone.eventos ?? []), event],
      },
      { version: true },
    );
    const signer = proofSigner(context);
    if (signer)
      keepXml(
        context.store,
        context.orgId,
        "cancelled",
        kept.chave!,
        cancellationXml(kept, motivoCancelamento, issuerOf(context).cnpj, verdict, signer),
      );
    returnStock(context, kept);
    tellOrders(context, kept);
    return kept;
  });
}

/** Cancels the note at the authority and gives back the stock that it has moved. Asked again after a lost answer, it goes on. */
export async function cancelNote(context: Context, id: string, reason?: string): Promise<NfeJson> {
  const note = notes(context).get(id);
  if (note.situacao === "CANCELADA") return note;
  if (note.situacao !== "AUTORIZADA")
    throw invalid(`A ${labelOf(note)} está ${note.situacao}. Só uma nota AUTORIZADA pode ser cancelada.`);
  const text = demandReason(reason, "motivoCancelamento");
  const key = `${EVENT.cancel} ${note.chave}`;
  try {
    const { answer, refused } = await sefaz.askOnce(context, key, () => {
      // An expired certificate refuses before the authority is asked.
      signerOf(context);
      demandNoReturn(context, note);
      check(context, note);
      context.store.put(ASKED, "", { id, data: { orgId: context.orgId, reason: text } });
      return { kind: "event", type: EVENT.cancel, key: note.chave!, reason: text, author: issuerOf(context).cnpj };
    });
    if (answer) return cancelled(context, id, text, answer);
    forget(context, id);
    throw new Refusal(400, "REJECTED", `Rejeicao ${refused.code}: ${refused.text}`);
  } catch (error) {
    if (!(error instanceof NoAnswer)) throw error;
    throw invalid(
      "A SEFAZ não respondeu ao cancelamento. Tente novamente em alguns instantes: ele não é feito duas vezes.",
    );
  }
}

/** What the authority did with a cancellation whose answer was lost counts, though nobody asks for it again. */
export async function settleCancellations(store: Store): Promise<void> {
  for (const { id, data } of store.list(ASKED, "")) {
    const context = new Context(store, { orgId: String(data.orgId) });
    await quietly(async () => {
      const decision = await sefaz.find(context, `${EVENT.cancel} ${notes(context).get(id).chave}`);
      if (decision?.answer) cancelled(context, id, String(data.reason), decision.answer);
      else forget(context, id);
    });
  }
}
everyMinute(settleCancellations);
