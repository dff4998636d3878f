import { VariationService as calls } from "#schema/variation/variation_calls.js";
import type { VariationJson } from "#schema/variation/variation_pb.js";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { CatalogService } from "@/core/services/CatalogService";

/** In what products vary, such as colour and size. */
export class VariationService extends CatalogService<VariationJson> {
  constructor() {
    super({
      calls,
      entityKey: "variation",
      filterModule: "variation",
      findGridColumns: [
        { name: "name", caption: "Nome", width: "*", minWidth: 220 },
        { name: "active", caption: "Ativo", type: "boolean", width: 100 },
      ],
      findFilters: [{ name: "main", label: "Consulta por nome", type: "textbox", width: 400 }],
    });
  }

  override getModel(): VariationJson {
    return {
      id: null,
      createdAt: null,
      updatedAt: null,
      name: null,
      attributes: {},
      active: true,
    } as unknown as VariationJson;
  }

  override buildListRequest({ names, active, ...params }: ListParams): AnyRecord {
    return {
      ...super.buildListRequest(params),
      ...(names ? { names } : {}),
      ...(active === undefined ? {} : { active }),
    };
  }
}
