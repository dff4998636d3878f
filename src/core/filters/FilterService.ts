import { FilterService as calls } from "#schema/filter/filter_calls.js";
import type { FacetsRequestJson, FacetsResponseJson, FilterDataJson } from "#schema/filter/filter_pb.js";
import { BaseService } from "@/core/services/BaseService";

type UserFilter = Pick<FilterDataJson, "module" | "name" | "shared" | "conditions" | "main">;

/** A module's filter catalog, its presets and the filters that users saved, and record counts for them. */
export class FilterService extends BaseService<FilterDataJson> {
  async getByModule(module: string): Promise<FilterDataJson[] | undefined> {
    return (await this.call(calls.list, { module })).filterDataList;
  }

  async saveUserFilter({ module, name, shared, conditions, main }: UserFilter): Promise<FilterDataJson | undefined> {
    return (await this.call(calls.create, { filterData: { module, name, shared, conditions, main } })).filterData;
  }

  /** Changes only the conditions of a saved filter. */
  async saveConditions(id: string, conditions: FilterDataJson["conditions"]): Promise<FilterDataJson | undefined> {
    const request = { id, filterData: { conditions }, updateMask: { paths: ["conditions"] } };
    return (await this.call(calls.update, request)).filterData;
  }

  async deleteUserFilter(_module: string, id: string): Promise<void> {
    await this.call(calls.delete, { id });
  }

  fetchFacets(request: FacetsRequestJson): Promise<FacetsResponseJson> {
    return this.call(calls.facets, request);
  }
}

/** A shared instance, so that simultaneous equal requests are sent once. */
export const filterService = new FilterService();
