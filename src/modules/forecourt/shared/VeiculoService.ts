import { PedidoService as sales } from "#schema/pedido/service_calls.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { VeiculoService as calls } from "#schema/veiculo/veiculo_calls.js";
import type { AutorizaResponseJson, ComprovanteResponseJson, VeiculoJson } from "#schema/veiculo/veiculo_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { plateOf } from "@/core/format/text";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { counted, vehicleFields } from "./fields";

/** Vehicles of customers who fill up under an agreement. */
export class VeiculoService extends BaseCrudService<VeiculoJson> {
  constructor() {
    super({
      calls,
      entityKey: "veiculo",
      filterModule: "veiculo",
      fields: vehicleFields,
      findGridColumns: gridColumns(vehicleFields, {
        placa: { width: 110, openRecordLink: true },
        descricao: { width: "*", minWidth: 140 },
        pessoaNome: { width: 280 },
        ultimoKm: { ...counted, width: 110, allowSorting: false },
        tag: { width: 140 },
        inativo: { width: 90 },
      }),
      findFilters: [{ name: "main", label: "Consulta por placa, veículo ou cliente", type: "textbox", width: "400px" }],
    });
    this.setRecord();
  }

  override getModel(): VeiculoJson {
    return {
      placa: "",
      descricao: "",
      pessoaId: "",
      pessoaNome: "",
      motoristas: [],
      produtosPermitidos: [],
      tag: "",
      nivelPreco: 0,
      inativo: false,
      obs: "",
      limiteLitrosAbastecimento: 0,
      limiteValorAbastecimento: 0,
      limiteLitrosDia: 0,
      limiteLitrosMes: 0,
    };
  }

  override prepareRecord(vehicle: VeiculoJson): VeiculoJson {
    return { ...vehicle, placa: plateOf(vehicle.placa) };
  }

  /** The registered vehicle with that plate, or nothing. */
  async porPlaca(placa: string): Promise<VeiculoJson | undefined> {
    const plate = plateOf(placa);
    if (!plate) return undefined;
    const conditions = [{ fieldName: "placa", operator: "EQUALS" as const, value: plate }];
    return (await this.call(calls.list, { filter: { conditions, limit: 1 } })).veiculoList?.[0];
  }

  /** Refused with the reason when the vehicle may not take what the stored sale holds. */
  autoriza(pedidoId: string): Promise<AutorizaResponseJson> {
    return this.call(calls.autoriza, { pedidoId });
  }

  /** The receipt of a fleet sale, how often it is printed, and whether its note comes with the agreement's invoice. */
  comprovante(pedidoId: string): Promise<ComprovanteResponseJson> {
    return this.call(calls.comprovante, { pedidoId });
  }

  /** Typed wrong at the till, it would have the vehicle refused. */
  async corrigeKm(pedidoId: string, postoKm: number): Promise<void> {
    await this.call(sales.update, { id: pedidoId, pedido: { postoKm }, updateMask: { paths: ["posto_km"] } });
  }

  static readonly mostSales = 200;
  /** The latest sales to a vehicle that were closed. */
  async vendas(veiculoId: string): Promise<PedidoJson[]> {
    const conditions = [
      { fieldName: "postoVeiculoId", value: veiculoId },
      { fieldName: "situacao", value: "FECHADO" },
    ];
    return (
      (
        await this.call(sales.list, {
          filter: {
            conditions,
            orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
            limit: VeiculoService.mostSales,
          },
        })
      ).pedidoList ?? []
    );
  }
}
