/*
 * Lists the orders given to the pumps and sends new ones. The constructor hands calls, fields and
 * columns to the CRUD base, while listing is done here, so that the filter is built by this class.
 * The answers are unwrapped on the way out, and a missing list comes back as an empty one.
 */
import { ComandoService as calls } from "#schema/comando/comando_calls.js";
import type { ComandoJson, EnviaRequestJson, TrocaPrecoRequestJson } from "#schema/comando/comando_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";
import { commandFields } from "./shared/fields";

/** Orders for the pumps, and what became of them. */
export class ComandoService extends BaseCrudService<ComandoJson> {
  constructor() {
    super({
      calls,
      entityKey: "comando",
      filterModule: "comando",
      fields: commandFields,
      findGridColumns: gridColumns(commandFields, {
        createdAt: { width: 165 },
        tipo: { width: 130 },
        produtoNome: { width: "*", minWidth: 160 },
        numeroBomba: { width: 80 },
        numeroBico: { width: 70 },
        precoAvista: { width: 100 },
        precoAprazo: { width: 100 },
        situacao: { width: 110 },
        erro: { width: 220 },
        userName: { width: 130 },
      }),
      findFilters: [{ name: "main", label: "Consulta por combustível", type: "textbox", width: "400px" }],
    });
    this.setRecord();
  }

  override getModel(): ComandoJson {
    return {};
  }

  /** Sends only those filters that are set, beside the text. */
  override async crudList({ main = "", conditions, orConditions, orderBy, page, ids }: ListParams = {}): Promise<
    ComandoJson[]
  > {
    // An empty list or a missing page spreads to nothing, so the member is left out altogether.
    // With `main` "x", page 2 and no conditions the filter is { main: "x", page: 2, limit: 200 };
    // without a page the limit is left out too.
    const further = {
      ...(conditions?.length && { conditions }),
      ...(orConditions?.length && { orConditions }),
      ...(orderBy?.length && { orderBy }),
      ...(page && { page, limit: 200 }),
      ...(ids?.length && { ids }),
    };
    return (
      (await this.call(calls.list, { pageSize: 200, filter: { main, ...further } as FilterJson })).comandoList ?? []
    );
  }

  /**
   * Asks for pages of 50, not the 200 of `crudList`, and passes the filter on as given.
   */
  async historico(filter: FilterJson = {}): Promise<ComandoJson[]> {
    return (await this.call(calls.list, { pageSize: 50, filter })).comandoList ?? [];
  }

  /**
   * The caller owns the key: to repeat the same order it has to pass the same one again.
   */
  async envia(request: EnviaRequestJson, once?: OnceKey): Promise<ComandoJson> {
    return (await this.call(calls.envia, request, { once })).comando!;
  }

  /**
   * One request may lead to several orders, hence the list.
   */
  async trocaPreco(request: TrocaPrecoRequestJson): Promise<ComandoJson[]> {
    return (await this.call(calls.trocaPreco, request)).comandos ?? [];
  }
}
