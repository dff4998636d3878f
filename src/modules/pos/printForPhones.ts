import { ProducaoService as calls } from "#schema/pedido/production_calls.js";
import { CorvaneService, mayHaveConnector } from "@/core/connector/CorvaneService";
import { subscribeRealtime } from "@/core/realtime";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { printTicket, untilAnswered } from "./production";

/** Waiters send to the kitchen from their phones, and a counter that reaches the printers prints for them. */
export function printForPhones(): () => void {
  if (!mayHaveConnector()) return () => undefined;
  const transport = new ServiceTransport();
  const connector = new CorvaneService();
  /** What could not be printed from here is for another machine. */
  const failed = new Set<string>();

  async function work(id: string) {
    if (failed.has(id) || !(await connector.verificaConexao())) return;
    const { job, reimprimir = false } = await untilAnswered((once) => transport.call(calls.assumir, { id }, { once }));
    if (!job) return;
    let erro = "";
    try {
      await printTicket(connector, job, reimprimir);
    } catch (failure) {
      // After a timeout the ticket may be on paper: no other machine prints it, and the phone is told that the outcome is unknown.
      if ((failure as ErrorRecord).timeout) return;
      failed.add(id);
      erro = getErrorMessage(failure);
    }
    await untilAnswered((once) => transport.call(calls.concluir, { id, erro }, { once }));
  }

  return subscribeRealtime("printing", {
    onMessage: ({ id = "" }: { id?: string }) =>
      void work(id).catch((failure: unknown) =>
        console.warn("Impressão para outro aparelho:", getErrorMessage(failure)),
      ),
  });
}
