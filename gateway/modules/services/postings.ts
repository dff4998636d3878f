/** Posts hours of daily reports to their order as lines of services, each once. */
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import {
  LancamentoSchema,
  type LancaHorasRequestJson,
  type LancamentoItemJson,
  type LancamentoJson,
  type RdoJson,
} from "#schema/rdo/rdo_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { addCents, fromCents, lineTotal, multiply, round, toCents, type Cents } from "../../../src/core/money/money.ts";
import { minutosTrabalhados } from "../../../src/modules/orders/shared/horas.ts";
import { erroDaLinha, mesmoNome } from "../../../src/modules/services/shared/crew.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { numbered, serviceLine } from "../orders/shared/lines.ts";
import { ENTERED, withAlteration } from "../orders/shared/orders.ts";
import { changeSale } from "../orders/shared/sale.ts";
import { demandOnce, reports } from "./reports.ts";

export const postings = (context: Context) => context.records(LancamentoSchema);

/** Code of the service that is charged per hour. */
const HOUR_CODE = "HT";
const kinds = [
  { key: "normal", factor: 1, suffix: "" },
  { key: "at50", factor: 1.5, suffix: " (extra 50%)" },
  { key: "at100", factor: 2, suffix: " (extra 100%)" },
] as const;

interface Worker {
  tecnicoId: string;
  tecnicoNome: string;
  minutes: Record<(typeof kinds)[number]["key"], number>;
}

/** Minutes of each person in all reports. */
function workersOf(free: readonly RdoJson[]): Worker[] {
  const workers = new Map<string, Worker>();
  for (const { codigo, equipe = [] } of free) {
    for (const row of equipe) {
      const problem = erroDaLinha(row);
      if (problem) throw invalid(`Relatório ${codigo}: ${problem}`);
      const { pessoaId = "", pessoaNome = "", horas50Minutos = 0, horas100Minutos = 0 } = row;
      const key = pessoaId || mesmoNome(pessoaNome);
      const worker = workers.get(key) ?? {
        tecnicoId: pessoaId,
        tecnicoNome: pessoaNome,
        minutes: { normal: 0, at50: 0, at100: 0 },
      };
      worker.minutes.normal += minutosTrabalhados(row) - horas50Minutos - horas100Minutos;
      worker.minutes.at50 += horas50Minutos;
      worker.minutes.at100 += horas100Minutos;
      workers.set(key, worker);
    }
  }
  return [...workers.values()];
}

const hourService = (context: Context) =>
  context
    .records(ServicoSchema)
    .first({ match: { codigo: HOUR_CODE }, conditions: [{ fieldName: "situacao", value: "INATIVO", not: true }] });

/** What a report proves: one that was opened again, what it said when it was finished last. */
const finished = (context: Context, rdo: RdoJson): RdoJson | undefined =>
  [
    rdo,
    ...reports(context)
      .versions(rdo.id!)
      .map(({ data }) => data as RdoJson),
  ].find(({ status }) => status !== "RDO_STATUS_RASCUNHO");

/** The finished reports of an order whose hours nobody has posted yet, and what these would cost. */
export function hoursLeft(context: Context, pedidoId: string): { codes: string[]; worth: Cents } {
  const price = Number(hourService(context)?.valorUnitario ?? 0);
  const free = price
    ? reports(context)
        .list({ match: { pedidoId } })
        .filter(({ lancamentoId }) => !lancamentoId)
        .flatMap((rdo) => finished(context, rdo) ?? [])
    : [];
  const worth = addCents(
    workersOf(free).flatMap(({ minutes }) =>
      kinds.map(({ key, factor }) => lineTotal(multiply(price, factor), minutes[key] / 60)),
    ),
  );
  return { codes: free.map(({ codigo = "" }) => codigo), worth };
}

/**
 * Work whose price was agreed on, by a quote or as hours that somebody has typed, is mostly what the reports are about: its customer would pay it
 * twice. Whoever has posted hours to the order before knows that they come beside it.
 */
function demandNotAgreed(context: Context, order: PedidoJson, hourId = "", worth: Cents): void {
  if (postings(context).exists({ match: { pedidoId: order.id! } })) return;
  const agreed = order.servicos?.filter(({ servicoId }) => order.origem === "orcamento" || servicoId === hourId) ?? [];
  const price = addCents(agreed.map(({ total }) => toCents(total)));
  if (!price) return;
  const [charged, more] = [price, worth].map((cents) => formataDinheiro(fromCents(cents)));
  throw new Refusal(
    409,
    "HORAS_COMBINADAS",
    `Esta OS já cobra ${charged} de serviços combinados com o cliente. As horas dos relatórios somariam mais ${more}.`,
  );
}

/** Posts an order's unbilled hours. With the right `null` no permission is needed, for automatic postings. */
export const postHours = (
  context: Context,
  { pedidoId = "", incluiRascunhos, alemDoCombinado }: LancaHorasRequestJson,
  right?: null,
): LancamentoJson =>
  context.transaction(() => {
    const service = hourService(context);
    const hourPrice = Number(service?.valorUnitario ?? 0);
    if (!service || !hourPrice)
      throw invalid(
        `Cadastre o serviço de código "${HOUR_CODE}" com o preço da hora técnica. É por ele que as horas são lançadas.`,
      );
    const isReady = ({ status, lancamentoId }: RdoJson) =>
      !lancamentoId && (incluiRascunhos || status !== "RDO_STATUS_RASCUNHO");
    const free = reports(context)
      .list({ match: { pedidoId }, orderBy: [{ fieldName: "dataExecucao" }, { fieldName: "sequencia" }] })
      .filter((rdo) => isReady(rdo) && rdo.equipe?.length);
    const workers = workersOf(free);
    if (!workers.length) throw invalid("Não há horas a lançar: finalize antes os relatórios com a equipe do dia.");
    demandOnce(context, pedidoId, free);

    const codigos = free.map(({ codigo = "" }) => codigo);
    const itens = workers.flatMap(({ tecnicoId, tecnicoNome, minutes }) =>
      kinds.flatMap(({ key, factor, suffix }): LancamentoItemJson[] => {
        const minutos = minutes[key];
        if (!minutos) return [];
        // Keep six decimals, so that 20 minutes cost exactly a third of an hour.
        const quantidade = round(minutos / 60, 6);
        const valorUnitario = multiply(hourPrice, factor);
        return [
          {
            id: newId(),
            tecnicoId,
            tecnicoNome,
            servicoNome: service.nome + suffix,
            minutos,
            quantidade,
            valorUnitario,
            total: fromCents(lineTotal(valorUnitario, quantidade)),
          },
        ];
      }),
    );
    changeSale(
      context,
      pedidoId,
      (order) => {
        if (order.tipo !== "os") throw invalid("Horas são lançadas em ordens de serviço.", "pedidoId");
        if (!alemDoCombinado && right !== null)
          demandNotAgreed(context, order, service.id, addCents(itens.map(({ total }) => toCents(total))));
        const lines = itens.map(
          ({ id, tecnicoId, tecnicoNome, servicoNome, quantidade, valorUnitario }): PedidoServicoJson => {
            const line = {
              id,
              servicoId: service.id,
              servicoNome,
              un: service.un || "H",
              tecnicoId,
              tecnicoNome,
              quantidade,
              valorUnitario,
              obs: `Relatórios ${codigos.join(", ")}`.slice(0, 2000),
            };
            // The overtime price counts as the list price, not as one changed by hand.
            return { ...serviceLine(context, order, line), valorUnitarioOriginal: valorUnitario, precoManual: false };
          },
        );
        const entered = lines.reduce(
          (next, line) => withAlteration(context, next, line.id!, ENTERED, line.servicoNome, Number(line.quantidade)),
          order,
        );
        return { ...entered, servicos: numbered([...(order.servicos ?? []), ...lines]) };
      },
      undefined,
      right,
    );
    const lancamento = postings(context).create({
      pedidoId,
      relatorioIds: free.map(({ id = "" }) => id),
      codigos,
      itens,
    });
    for (const rdo of free) reports(context).update(rdo.id!, { ...rdo, lancamentoId: lancamento.id });
    return lancamento;
  });
