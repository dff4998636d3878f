/*
 * Narrows the general order service to optical sales. Searches go through the parent's `crudList`
 * with one more condition, the overridden fields set the filter module, the default view and the
 * board's stages, and the text of each card comes from `linhasCartaoLaboratorio`.
 */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ListParams } from "@/core/services/BaseService";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { linhasCartaoLaboratorio } from "./laboratoryCard";

/** Sales of glasses and contact lenses, on the board of the laboratory. */
export class LaboratorioService extends PedidoService {
  override filterModule = "otica";
  override defaultFindViewMode = "kanban";
  override kanbanEtapas = ["NO_LABORATORIO", "MONTAGEM", "PRONTO_RETIRADA", "ENTREGUE"];
  override kanbanVazio =
    "As etapas do laboratório são criadas ao gravar o primeiro pedido de óculos com a lente escolhida. Se foram desativadas, reative em Cadastros Gerais › Etapas.";

  constructor() {
    super("ped");
  }

  override crudList(filter: ListParams = {}): Promise<PedidoJson[]> {
    // Goes last in the list: after two conditions from the caller it is the third, and without a
    // filter it stands alone.
    const isOptical: FilterConditionJson = { fieldName: "otica.receita.tipo", operator: "NOT_NULL" };
    // A copy: the caller's filter must not grow with each search.
    return super.crudList({
      ...filter,
      conditions: [...((filter.conditions as FilterConditionJson[] | undefined) ?? []), isOptical],
    });
  }

  override kanbanCardInfo(order: PedidoJson) {
    return linhasCartaoLaboratorio(order);
  }
}
