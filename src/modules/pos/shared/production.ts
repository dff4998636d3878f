/** Prints what is new in an order at its production points. */
import { ProducaoService as calls } from "#schema/pedido/production_calls.js";
import type { ConfirmacaoImpressaoItemJson, ProducaoJobJson } from "#schema/pedido/production_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { getErrorMessage } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import type { ServiceTransport } from "@/core/services/ServiceTransport";
import { geraComandaProducao } from "./cupomEscPos";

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

async function print(printer: Printer, job: ProducaoJobJson, isReprint: boolean): Promise<void> {
  const { tipoConexao, host = "", porta = 9100 } = job.impressora ?? {};
  if (!tipoConexao) throw new Error("nenhuma impressora em uso recebe estes itens. Cadastre em Empresa, Impressoras de produção.");
  if (tipoConexao !== "REDE") throw new Error(`O tipo de conexão "${tipoConexao ?? ""}" não imprime por aqui.`);
  await printer.imprimeBytes({ host, porta }, geraComandaProducao(job, undefined, isReprint));
}

export async function enviaParaProducao(
  transport: Pick<ServiceTransport, "call">,
  pedidoId: string,
  { reimprimir = false, itemIds = [] as string[] } = {},
  printer: Printer = new CorvaneService(),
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
  if (!jobs.length) return isRepeat ? enviaParaProducao(transport, pedidoId, { reimprimir, itemIds }, printer) : { semItens: true, falhas: [] };

  const falhas: ProductionResult["falhas"] = [];
  const itens: ConfirmacaoImpressaoItemJson[] = [];
  await Promise.all(
    jobs.map(async (job) => {
      let erro = "";
      try {
        await print(printer, job, reimprimir);
      } catch (failure) {
        erro = getErrorMessage(failure);
        falhas.push({ impressora: job.impressora?.nome ?? "", erro });
      }
      for (const { itemId } of job.itens ?? []) itens.push({ itemId, impresso: !erro, ...(erro && { erro }) });
    }),
  );
  await confirm(itens);
  if (!isRepeat || falhas.length) return { semItens: false, falhas };
  // What was ordered since the lost answer.
  return { ...(await enviaParaProducao(transport, pedidoId, { reimprimir, itemIds }, printer)), semItens: false };
}
