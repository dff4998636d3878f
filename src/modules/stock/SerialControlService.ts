/*
 * Lists serial-numbered units and answers which of them, and whether enough, are available. The
 * two methods for available units build on each other: the check asks for a list, and the list
 * goes through `crudList` with the criteria that `buildListRequest` puts into the server's form.
 */
import { SerialService as calls } from "#schema/serial/serial_calls.js";
import type { SerialJson } from "#schema/serial/serial_pb.js";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { styleSerialCell } from "./serialCells";

/** The units of products that are told apart by their serial numbers. */
export class SerialControlService extends BaseCrudService<SerialJson> {
  styleCell = styleSerialCell;

  constructor() {
    super({
      calls,
      entityKey: "serial",
      filterModule: "serial",
      findFilters: [{ name: "main", label: "Consulta por série", type: "textbox" }],
      findGridColumns: [
        { name: "serialNumber", caption: "Nº de série", width: 210, openRecordLink: true },
        { name: "status", caption: "Situação", width: 140 },
        { name: "stockName", caption: "Local", width: 130 },
        { name: "document", caption: "Último documento", width: "*", minWidth: 160 },
        { name: "personName", caption: "Pessoa", width: 180 },
        { name: "movedAt", caption: "Desde", type: "date", width: 100 },
      ],
    });
  }

  override getModel(): SerialJson {
    // A unit entered by hand starts as available, the same status that `listDisponiveis` looks
    // for.
    return { serialNumber: "", components: [], notes: "", status: "SERIAL_STATUS_AVAILABLE" };
  }

  /**
   * Turns single criteria into the lists that the request takes: `{ productId: "p", status: "X",
   * limit: 5 }` becomes `{ filter: { limit: 5 }, productIds: ["p"], statuses: ["X"] }`. A single
   * `productId` wins over `productIds`. Empty texts are left out, but an empty `ids` or
   * `productIds` array is passed on. A parameter not named here ends up in `filter`.
   */
  override buildListRequest({ ids, productId, productIds, stockId, status, ...filter }: ListParams): AnyRecord {
    return {
      filter,
      ...(ids && { ids }),
      ...(productId ? { productIds: [productId] } : productIds ? { productIds } : {}),
      ...(stockId ? { stockIds: [stockId] } : {}),
      ...(status ? { statuses: [status] } : {}),
    };
  }

  /** Serial numbers that can be chosen, in one location or in all. */
  listDisponiveis(productId: string, estoqueId?: string | null, limit = 200, main?: string): Promise<SerialJson[]> {
    // The order decides which units remain when there are more than `limit`: by default the first
    // 200 by serial number.
    const orderBy = [{ fieldName: "serialNumber", direction: "ASC" }];
    return this.crudList({
      productId,
      ...(estoqueId && { stockId: estoqueId }),
      status: "SERIAL_STATUS_AVAILABLE",
      limit,
      orderBy,
      ...(main && { main }),
    });
  }

  /** Whether so many units can be chosen. */
  async contaDisponiveis(productId: string, estoqueId: string | null | undefined, quantity: number): Promise<boolean> {
    // Asks for no more than are needed, so the list need not be read whole. With 5 wanted and 3
    // available, 3 come back and the result is false; with exactly 5 it is true.
    return (await this.listDisponiveis(productId, estoqueId, quantity)).length >= quantity;
  }
}
