/**
 * Cards that were charged at this machine and whose payment is not settled yet. The terminal keeps a charge only once it
 * is confirmed, and it is confirmed only once its payment is stored. Whatever breaks in between, such as the page, the
 * line or the power, is put right from here: a stored payment confirms its charge, and one that never arrived undoes it.
 */
import { PedidoService } from "#schema/pedido/service_calls.js";
import type { CorvaneService, TefResult } from "@/core/connector/CorvaneService";
import { $showMessage } from "@/core/dialogs";
import { formataDinheiro } from "@/core/format/numbers";
import { hasErrorCode } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";

export interface Charge {
  /** The payment's id, under which the terminal knows the charge as well. */
  id: string;
  /** The documents that the charge pays. */
  pedidoIds: string[];
  valor: number;
  org: string;
  transaction?: TefResult;
}

type Terminal = Pick<CorvaneService, "confirmaTransacoesTef" | "desfazTransacaoTef">;

const KEY = "tefPendentes";

/** Charges of this page: what ends the lock of each that an open dialog still works on, and nothing for the others. */
const own = new Map<string, (() => void) | undefined>();
const lockOf = (id: string) => `tef ${id}`;

/** Keeps others from settling the charge; also in another window of this machine, which learns of it by a lock. */
export function holdCharge(id: string): void {
  if (own.get(id)) return;
  const ended = new Promise<void>((resolve) => own.set(id, resolve));
  void navigator.locks?.request(lockOf(id), () => ended);
}

export function releaseCharge(id: string): void {
  if (!own.has(id)) return;
  own.get(id)?.();
  own.set(id, undefined);
}

async function isHeld(id: string): Promise<boolean> {
  // The browser names a lock for another moment after its end.
  if (own.has(id)) return Boolean(own.get(id));
  const locks = await navigator.locks?.query();
  return Boolean(locks?.held?.some(({ name }) => name === lockOf(id)));
}

export function readCharges(): Charge[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? "[]");
    return Array.isArray(stored) ? (stored as Charge[]) : [];
  } catch {
    return [];
  }
}

function keep(charges: readonly Charge[]): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(charges));
  } catch {
    // Without storage a charge is settled by the open dialog alone.
  }
}

export const noteCharge = (charge: Charge): void =>
  keep([...readCharges().filter(({ id }) => id !== charge.id), charge]);
export const forgetCharge = (id: string): void => keep(readCharges().filter((charge) => charge.id !== id));

/** The payment is stored, so the charge stands. If the terminal cannot hear it now, it hears it later. */
export async function confirmCharge(terminal: Terminal, charge: Charge): Promise<void> {
  if (charge.transaction) await terminal.confirmaTransacoesTef(charge.transaction);
  forgetCharge(charge.id);
}

export async function undoCharge(terminal: Terminal, { id }: Charge): Promise<void> {
  await terminal.desfazTransacaoTef(id);
  forgetCharge(id);
}

/** Whether the payment reached its documents, and stands. A shared payment stands in each of them under an id of its own. */
async function isStored({ id, pedidoIds, org }: Charge): Promise<boolean> {
  // Another company may be in front by now, which does not know the documents.
  const transport = new ServiceTransport({ org });
  for (const pedidoId of pedidoIds) {
    // A deleted document has no payment, since paid ones cannot be deleted.
    const { pedido } = await transport
      .call(PedidoService.get, { id: pedidoId }, { skipDedup: true })
      .catch((failure: unknown) => {
        if (hasErrorCode(failure, "NOT_FOUND")) return { pedido: undefined };
        throw failure;
      });
    const ids = [id, `${id}-${pedidoId}`];
    if (pedido?.pagamentos?.some((payment) => ids.includes(payment.id!) && payment.situacao !== "CANCELADO"))
      return true;
  }
  return false;
}

let running: Promise<void> | undefined;

/** Settles what an earlier dialog left behind. */
export function settleCharges(terminal: Terminal, org: string): Promise<void> {
  running ??= (async () => {
    for (const charge of readCharges()) {
      if (charge.org !== org) continue;
      try {
        if (await isHeld(charge.id)) continue;
        if (await isStored(charge)) await confirmCharge(terminal, charge);
        else {
          await undoCharge(terminal, charge);
          const message = `A cobrança de ${formataDinheiro(charge.valor)} no cartão foi desfeita: o pagamento não está na venda.`;
          $showMessage({ title: "Cartão", type: "warning", message, time: 10_000 });
        }
      } catch (failure) {
        // The line or the terminal is still away: the next round asks again. What the terminal no longer knows is settled.
        if (!hasErrorCode(failure, "NO_RESPONSE")) console.warn("Cobrança no cartão não acertada:", failure);
      }
    }
  })().finally(() => (running = undefined));
  return running;
}
