/*
 * Fetches sales figures and keeps them in refs for a dashboard. A load sends the chosen month and
 * document, and the answer is then spread over the refs, from which the options for month and
 * document are made. The composable needs no more of its service than `resumo`, which may answer
 * with a full summary or a bare list of months. Only answers that the shared loader passes on
 * reach the refs.
 */
import { ref, shallowRef, toRef } from "vue";
import type {
  CurvaAbcItemJson,
  DashboardGrupoResponseJson,
  DashboardMesJson,
  DashboardOrcamentosPeriodoJson,
  DashboardTotalJson,
  DashboardVendasResponseJson,
} from "#schema/pedido/tools_pb.js";
import { PedidoToolsService as tools } from "#schema/pedido/tools_calls.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { BaseService } from "@/core/services/BaseService";
import { documentsOf, type DocumentOption } from "./salesChart";

export class DashboardVendasService extends BaseService {
  resumo(mes = "", documento = ""): Promise<DashboardVendasResponseJson> {
    return this.call(tools.dashboardVendas, { mes, documento }, { skipDedup: true });
  }

  /** Quotes of the last twelve months, the oldest first. */
  async orcamentos(vendedorId?: string): Promise<DashboardOrcamentosPeriodoJson[]> {
    return (await this.call(tools.dashboardOrcamentos, { vendedorId })).periodos ?? [];
  }

  /** One month of all companies of the user. */
  grupo(mes: string): Promise<DashboardGrupoResponseJson> {
    return this.call(tools.dashboardGrupo, { mes });
  }
}

/** Twelve months of sales. Only the latest question counts, however late the earlier ones are answered. */
export function useSalesSummary(service: {
  resumo: (mes: string, documento: string) => Promise<DashboardVendasResponseJson | DashboardMesJson[]>;
}) {
  // The lists in shallow refs are replaced whole; a change inside one would not be noticed.
  const meses = shallowRef<DashboardMesJson[]>([]);
  // Leads from the shown "01/2026" to the month whose `mes`, "2026-01", the service is asked with.
  // Months of earlier answers stay in it.
  const known = new Map<string, DashboardMesJson>();
  const opcoesMes = shallowRef<DocumentOption[]>([]);
  /** The chosen month by its `anoMes`. */
  const mes = ref("");
  const documento = ref("");
  const documentos = shallowRef<DocumentOption[]>([]);
  const curvaAbc = shallowRef<CurvaAbcItemJson[]>([]);
  const mediaMensal = ref(0);
  const hoje = shallowRef<DashboardTotalJson>({});
  const reading = useLoad();

  function take(answer: DashboardVendasResponseJson | DashboardMesJson[], wanted: string) {
    // A bare list has months only, so the curve, the average and today's figures fall back to
    // empty or 0.
    const summary = Array.isArray(answer) ? { meses: answer } : answer;
    meses.value = summary.meses ?? [];
    curvaAbc.value = summary.curvaAbc ?? [];
    mediaMensal.value = Number(summary.mediaMensal ?? 0);
    hoje.value = summary.hoje ?? {};
    // Renewed only while all documents are asked for; an answer for one kind must not narrow the
    // choice.
    if (!documento.value) documentos.value = documentsOf(meses.value);
    // Reversed as a copy, so `meses` keeps its order for the chart. The map is filled here because
    // the search below reads it.
    opcoesMes.value = meses.value.toReversed().map((month) => {
      known.set(month.anoMes!, month);
      return { text: month.anoMes!, value: month.anoMes! };
    });
    // Keeps the month that was asked for if it came back, else takes the first option. An empty
    // answer leaves the choice as it is.
    const shown = opcoesMes.value.find(({ value }) => known.get(value)?.mes === wanted) ?? opcoesMes.value[0];
    if (shown) mes.value = shown.value;
  }

  function load() {
    // Empty on the first load, when no month is known yet. It is fixed here so that question and
    // answer speak of the same month.
    const wanted = known.get(mes.value)?.mes ?? "";
    return reading.run(
      () => service.resumo(wanted, documento.value),
      (answer) => take(answer, wanted),
    );
  }

  return {
    meses,
    opcoesMes,
    mes,
    documento,
    documentos,
    curvaAbc,
    mediaMensal,
    hoje,
    loading: toRef(reading, "isBusy"),
    failure: toRef(reading, "failure"),
    load,
  };
}
