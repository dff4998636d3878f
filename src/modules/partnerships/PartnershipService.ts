import type { PartnershipJson } from "#schema/partnership/partnership_pb.js";
import { PartnershipService as calls } from "#schema/partnership/partnership_calls.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/** Benefit agreements: their holders get services from accredited professionals at agreed prices. */
export class PartnershipService extends BaseCrudService<PartnershipJson> {
  constructor() {
    super({
      calls,
      entityKey: "partnership",
      findGridColumns: [
        { name: "name", caption: "Convênio", width: "*", minWidth: 220 },
        { name: "personName", caption: "Responsável", width: 240 },
        { name: "inactive", caption: "Inativo", type: "boolean", width: 90 },
      ],
      findFilters: [{ name: "main", type: "textbox", label: "Buscar convênio" }],
    });
    this.setRecord();
  }

  override getModel(): PartnershipJson {
    return { name: "", inactive: false, obs: "" };
  }
}
