/** Relays tickets from phones, which reach no printer, to a machine of the company that does. */
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import { ProducaoService, type ImprimirProducaoRequestJson } from "#schema/pedido/production_pb.js";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { publish } from "../../core/realtime.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { whileRunning } from "../../core/starting.ts";
import { forgetSent, wasSent } from "./sentTickets.ts";

/** Timeout for a machine to accept the ticket. */
const TAKE_MS = 5_000;
/** Timeout for printing, longer than that of the connector. */
const PRINT_MS = 65_000;

interface Waiting {
  org: string;
  request: ImprimirProducaoRequestJson;
  /** Id of the machine that prints, and reports the result. */
  takenBy?: string;
  take: () => void;
  /** Ends the job, with an error or without. */
  end: (erro: string) => void;
}
const waiting = whileRunning(new Map<string, Waiting>());
const after = <Value>(ms: number, value: Value) =>
  new Promise<Value>((resolve) => void setTimeout(() => resolve(value), ms).unref());

/** Offers a ticket to all machines; the first one to accept prints it. */
async function offer(
  id: string,
  org: string,
  request: ImprimirProducaoRequestJson,
): Promise<string | "nobody" | undefined> {
  let [take, end]: [() => void, (erro: string) => void] = [() => undefined, () => undefined];
  const taken = new Promise<boolean>((resolve) => (take = () => resolve(true)));
  const ended = new Promise<string>((resolve) => (end = resolve));
  waiting.set(id, { org, request, take, end });
  publish(channelAddress("printing", { org }), "waiting", { id });
  try {
    if (!(await Promise.race([taken, after(TAKE_MS, false)]))) return "nobody";
    return await Promise.race([ended, after(PRINT_MS, undefined)]);
  } finally {
    waiting.delete(id);
  }
}

rule(ProducaoService.method.imprimir, async ({ job = {}, reimprimir }, context) => {
  const id = newId();
  // Check the address: machines may write only to the company's own printers.
  const printer = context.records(ImpressoraSchema).find(job.impressora?.id ?? "");
  if (!printer) throw invalid("Esta impressora não está mais cadastrada. Envie de novo.");
  if (!wasSent(context.orgId, job, reimprimir))
    throw invalid("Estes itens não foram enviados à produção. Envie de novo.");
  const request = {
    job: { ...job, impressora: { nome: printer.nome, host: printer.host, porta: printer.porta } },
    reimprimir,
  };
  for (
    let fault =
      "Nenhum computador com impressora está com o sistema aberto. Abra o ponto de venda no caixa e envie de novo.";
    ;
  ) {
    const answer = await offer(id, context.orgId, request);
    if (answer === undefined)
      throw new Refusal(409, "IMPRESSAO_INCERTA", "A impressora não respondeu. Confira lá se o pedido saiu.");
    if (answer === "nobody") throw new Refusal(409, "SEM_IMPRESSORA", fault);
    if (!answer) {
      forgetSent(context.orgId, job, reimprimir);
      return {};
    }
    // Try again: another machine may reach the printer.
    fault = answer;
  }
});

rule(ProducaoService.method.assumir, ({ id = "" }, context) => {
  const entry = waiting.get(id);
  if (!entry || entry.takenBy || entry.org !== context.orgId) return {};
  entry.takenBy = context.user.id!;
  entry.take();
  return { job: entry.request.job, reimprimir: entry.request.reimprimir };
});

rule(ProducaoService.method.concluir, ({ id = "", erro = "" }, context) => {
  const entry = waiting.get(id);
  if (entry?.org === context.orgId && entry.takenBy === context.user.id) entry.end(erro);
  return {};
});
