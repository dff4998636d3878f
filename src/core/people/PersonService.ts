import { PersonService as calls } from "#schema/person/person_calls.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";

/** The register of everyone a company deals with. */
export class PersonService extends BaseCrudService<PersonJson> {
  constructor() {
    super({ calls, entityKey: "person", filterModule: "person" });
    this.setRecord();
  }

  override getModel(): PersonJson {
    return { name: "", cpfCnpj: "", status: "PERSON_STATUS_ACTIVE", tags: [], address: [], contacts: [], dependents: [], ies: {}, customFields: {} };
  }

  /** `type` asks for the people who hold a role, such as "customer". */
  override buildListRequest({ type, ...params }: ListParams): AnyRecord {
    return { ...super.buildListRequest(params), ...(type ? { type } : {}) };
  }
}
