/** Prints what is new in an order at its production points. */
import { ProducaoService as calls } from "#schema/pedido/production_calls.js";
import type { ConfirmacaoImpressaoItemJson, ProducaoJobJson } from "#schema/pedido/production_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { getErrorMessage } from "@/core/services/errors";
import type { ServiceTransport } from "@/core/services/ServiceTransport";
import { geraComandaProducao } from "./cupomEscPos";

export interface ProductionResult {
  semItens: boolean;
  falhas: { impressora: string; erro: string }[];
}

type Printer = Pick<CorvaneService, "imprimeBytes">;

/** Confirmations that did not arrive: they are repeated, and never the print. */
const unconfirmed = new Map<string, ConfirmacaoImpressaoItemJson[]>();

async function print(printer: Printer, job: ProducaoJobJson): Promise<void> {
  const { tipoConexao, host = "", porta = 9100 } = job.impressora ?? {};
  if (tipoConexao !== "REDE") throw new Error(`O tipo de conexão "${tipoConexao ?? ""}" não imprime por aqui.`);
  await printer.imprimeBytes({ host, porta }, geraComandaProducao(job));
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
  const { jobs = [] } = await transport.call(calls.enviar, request, { skipDedup: true });
  if (!jobs.length) return { semItens: true, falhas: [] };

  const falhas: ProductionResult["falhas"] = [];
  const itens: ConfirmacaoImpressaoItemJson[] = [];
  await Promise.all(
    jobs.map(async (job) => {
      let erro = "";
      try {
        await print(printer, job);
      } catch (failure) {
        erro = getErrorMessage(failure);
        falhas.push({ impressora: job.impressora?.nome ?? "", erro });
      }
      for (const { itemId } of job.itens ?? []) itens.push({ itemId, impresso: !erro, ...(erro && { erro }) });
    }),
  );
  await confirm(itens);
  return { semItens: false, falhas };
}
