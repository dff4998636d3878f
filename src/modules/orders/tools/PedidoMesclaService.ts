/*
 * Merges documents of one type through the server and finds the pending ones that could be merged.
 * The type is fixed at construction, and both requests carry it. A merge also leaves its result as
 * the service's own record, while the search only returns what it found.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import { PedidoToolsService as tools } from "#schema/pedido/tools_calls.js";
import { BaseService } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";

/** Joins pending documents of one customer into one. */
export class PedidoMesclaService extends BaseService<PedidoJson> {
  readonly tipoDocumento: string;
  private readonly once = new OnceKeys();

  constructor(tipoDocumento = "") {
    super();
    this.tipoDocumento = tipoDocumento;
  }

  async mesclaPedido(ids: string[], pessoaId?: string | null): Promise<{ record: PedidoJson }> {
    // Refused before anything is sent, since the type defaults to an empty string.
    if (!this.tipoDocumento) throw errorRecord("Tipo de documento não informado");
    // Spreading null, undefined or an empty string adds nothing, so the request has a pessoaId key
    // only when there is a customer.
    const request = { tipo: this.tipoDocumento, ids, ...(pessoaId && { pessoaId }) };
    try {
      const { pedido } = await this.call(tools.mescla, request, { once: this.once.of(...ids) });
      this.setRecord(pedido);
      return { record: this.record };
    } catch (failure) {
      console.error("Erro ao mesclar pedidos:", failure);
      // Thrown again after logging, so that the caller can tell the user.
      throw failure;
    }
  }

  async getPedidosByFilter({
    pessoaId,
    vendedorId,
  }: {
    pessoaId?: string | null;
    vendedorId?: string | null;
  }): Promise<PedidoJson[]> {
    const request = {
      filter: {},
      types: [this.tipoDocumento],
      status: ["PENDENTE"],
      personId: pessoaId || "",
      sellerId: vendedorId || "",
    };
    return (await this.call(calls.list, request)).pedidoList ?? [];
  }
}
