import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import type { GetQuickProdutosResponseJson } from "#schema/pedido/service_pb.js";
import { BaseService, type CallOptions } from "@/core/services/BaseService";

export type QuickProdutos = Required<GetQuickProdutosResponseJson>;

/** What sells most, and what sold last. */
export class QuickProdutosService extends BaseService {
  override get(dias?: number, limit?: number): Promise<QuickProdutos>;
  override get(url: string, body?: unknown, options?: CallOptions): ReturnType<BaseService["get"]>;
  override get(first: number | string = 30, second: unknown = 12, options?: CallOptions): Promise<unknown> {
    return typeof first === "string" ? super.get(first, second, options) : this.read(first, Number(second));
  }

  private async read(dias: number, limit: number): Promise<QuickProdutos> {
    const { maisVendidos = [], recentes = [] } = (await this.call(calls.getQuickProdutos, { dias, limit })) ?? {};
    return { maisVendidos, recentes };
  }
}
