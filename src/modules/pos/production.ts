/** Prints what is new in an order at its production points. */
import { ProducaoService as calls } from "#schema/pedido/production_calls.js";
import type { ConfirmacaoImpressaoItemJson, ProducaoJobJson } from "#schema/pedido/production_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import type { ServiceTransport } from "@/core/services/ServiceTransport";

export interface ProductionResult {
  semItens: boolean;
  falhas: { impressora: string; erro: string }[];
}

type Printer = Pick<CorvaneService, "imprimeBytes">;

/** Confirmations that did not arrive: they are repeated, and never the print. */
const unconfirmed = new Map<string, ConfirmacaoImpressaoItemJson[]>();

/** An answer that was lost is asked for again, and names the same tickets, for as long as the server keeps them for us. */
const unanswered = new Map<string, { once: OnceKey; at: number }>();
const KEPT_MS = 60_000;
/** Time-out for printing on another machine, longer than the server waits for it. */
const ELSEWHERE_MS = 80_000;

function demandPrinter({ impressora: { tipoConexao } = {} }: ProducaoJobJson): void {
  if (!tipoConexao)
    throw new Error("nenhuma impressora em uso recebe estes itens. Cadastre em Empresa, Impressoras de produção.");
  if (tipoConexao !== "REDE") throw new Error(`O tipo de conexão "${tipoConexao}" não imprime por aqui.`);
}

/** Retries a call whose answer was lost, with the same idempotency key. */
export async function untilAnswered<Answer>(call: (once: OnceKey) => Promise<Answer>): Promise<Answer> {
  const once = new OnceKey();
  for (let tries = 1; ; tries++) {
    try {
      return await call(once);
    } catch (failure) {
      if (!hasErrorCode(failure, "NO_RESPONSE") || tries === 3) throw failure;
      await new Promise((resolve) => setTimeout(resolve, tries * 1000));
    }
  }
}

/** A phone reaches no printer: a machine of the company that does prints for it. */
const printElsewhere = (transport: Pick<ServiceTransport, "call">, job: ProducaoJobJson, reimprimir: boolean) =>
  untilAnswered((once) =>
    transport.call(calls.imprimir, { job, ...(reimprimir && { reimprimir }) }, { once, timeout: ELSEWHERE_MS }),
  );

/** Prints with the connector of this machine. */
export async function printTicket(printer: Printer, job: ProducaoJobJson, isReprint: boolean): Promise<void> {
  const { host = "", porta = 9100 } = job.impressora ?? {};
  const { geraComandaProducao } = await import("./shared/cupomEscPos");
  await printer.imprimeBytes({ host, porta }, geraComandaProducao(job, undefined, isReprint));
}

async function connectorHere(): Promise<Printer | undefined> {
  const connector = new CorvaneService();
  return (await connector.verificaConexao()) ? connector : undefined;
}

export async function enviaParaProducao(
  transport: Pick<ServiceTransport, "call">,
  pedidoId: string,
  { reimprimir = false, itemIds = [] as string[] } = {},
  printer?: Printer,
): Promise<ProductionResult> {
  const confirm = async (itens: ConfirmacaoImpressaoItemJson[]) => {
    unconfirmed.set(pedidoId, itens);
    await transport.call(calls.confirmar, { pedidoId, itens }, { skipDedup: true });
    unconfirmed.delete(pedidoId);
  };
  const late = unconfirmed.get(pedidoId);
  // What the kitchen has on paper must be known before new tickets are asked for.
  if (late) await confirm(late);

  const request = { pedidoId, ...(reimprimir && { reimprimir }), ...(itemIds.length && { itemIds }) };
  const key = JSON.stringify(request);
  const lost = unanswered.get(key);
  const isRepeat = lost !== undefined && Date.now() - lost.at < KEPT_MS;
  const { once, at } = isRepeat ? lost : { once: new OnceKey(), at: Date.now() };
  unanswered.set(key, { once, at });
  const { jobs = [] } = await transport.call(calls.enviar, request, { once, skipDedup: true });
  unanswered.delete(key);
  if (!jobs.length)
    return isRepeat
      ? enviaParaProducao(transport, pedidoId, { reimprimir, itemIds }, printer)
      : { semItens: true, falhas: [] };

  const own = printer ?? (await connectorHere());
  const falhas: ProductionResult["falhas"] = [];
  const itens: ConfirmacaoImpressaoItemJson[] = [];
  await Promise.all(
    jobs.map(async (job) => {
      let erro = "";
      try {
        demandPrinter(job);
        await (own ? printTicket(own, job, reimprimir) : printElsewhere(transport, job, reimprimir));
      } catch (failure) {
        erro = getErrorMessage(failure);
        falhas.push({ impressora: job.impressora?.nome ?? "", erro });
      }
      for (const { itemId } of job.itens ?? [])
        itens.push({ itemId, impressoraId: job.impressora?.id, impresso: !erro, ...(erro && { erro }) });
    }),
  );
  await confirm(itens);
  if (!isRepeat || falhas.length) return { semItens: false, falhas };
  // What was ordered since the lost answer.
  return { ...(await enviaParaProducao(transport, pedidoId, { reimprimir, itemIds }, printer)), semItens: false };
}
