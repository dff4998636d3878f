import { nextTick, ref, shallowRef } from "vue";
import type {
  CurvaAbcItemJson,
  DashboardGrupoResponseJson,
  DashboardMesJson,
  DashboardOrcamentosPeriodoJson,
  DashboardTotalJson,
  DashboardVendasResponseJson,
} from "#schema/pedido/tools_pb.js";
import { PedidoToolsService as tools } from "#schema/pedido/tools_calls.js";
import { getErrorMessage } from "@/core/services/errors";
import { BaseService } from "@/core/services/BaseService";
import { documentsOf, type DocumentOption } from "./salesChart";

export class DashboardVendasService extends BaseService {
  resumo(mes = "", documento = ""): Promise<DashboardVendasResponseJson> {
    return this.call(tools.dashboardVendas, { mes, documento }, { skipDedup: true });
  }

  /** Of the last twelve months, the oldest first. */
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
  const meses = shallowRef<DashboardMesJson[]>([]);
  const known = new Map<string, DashboardMesJson>();
  const opcoesMes = shallowRef<DocumentOption[]>([]);
  /** The chosen month by its `anoMes`. */
  const mes = ref("");
  const documento = ref("");
  const documentos = shallowRef<DocumentOption[]>([]);
  const curvaAbc = shallowRef<CurvaAbcItemJson[]>([]);
  const mediaMensal = ref(0);
  const hoje = shallowRef<DashboardTotalJson>({});
  const loading = ref(false);
  const failure = ref("");
  let sequence = 0;

  async function load(): Promise<void> {
    const own = ++sequence;
    const wanted = known.get(mes.value)?.mes ?? "";
    loading.value = true;
    failure.value = "";
    try {
      const answer = await service.resumo(wanted, documento.value);
      if (own !== sequence) return;
      const summary = Array.isArray(answer) ? { meses: answer } : answer;
      meses.value = summary.meses ?? [];
      curvaAbc.value = summary.curvaAbc ?? [];
      mediaMensal.value = Number(summary.mediaMensal ?? 0);
      hoje.value = summary.hoje ?? {};
      if (!documento.value) documentos.value = documentsOf(meses.value);
      opcoesMes.value = meses.value.toReversed().map((month) => {
        known.set(month.anoMes!, month);
        return { text: month.anoMes!, value: month.anoMes! };
      });
      if (opcoesMes.value.length) {
        await nextTick();
        if (own === sequence)
          mes.value = (
            opcoesMes.value.find(({ value }) => known.get(value)?.mes === wanted) ?? opcoesMes.value[0]!
          ).value;
      }
    } catch (error) {
      if (own === sequence) failure.value = getErrorMessage(error);
    } finally {
      if (own === sequence) loading.value = false;
    }
  }

  return { meses, opcoesMes, mes, documento, documentos, curvaAbc, mediaMensal, hoje, loading, failure, load };
}
