/** What belongs to one benefit agreement: its holders, its services and its professionals. */
import { PartnershipContactService as contactCalls } from "#schema/partnershipcontact/partnershipcontact_calls.js";
import type { PartnershipContactJson } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalService as professionalCalls } from "#schema/partnershipprofessional/partnershipprofessional_calls.js";
import type { PartnershipProfessionalJson } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceService as serviceCalls } from "#schema/partnershipservice/partnershipservice_calls.js";
import type { PartnershipServiceJson } from "#schema/partnershipservice/partnershipservice_pb.js";
import { BaseCrudService, type CrudServiceOptions } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";

const PAGE = 20;

/** Rows of the agreement that its owner names; they are written whole, and always belong to it. */
class AgreementList<Row extends { id?: string; partnershipId?: string }> extends BaseCrudService<Row> {
  partnershipId = "";
  override updatesWholeRecord = true;

  constructor(options: CrudServiceOptions) {
    super({ ...options, findFilters: [{ name: "main", type: "textbox", label: "Procurar" }] });
    this.setRecord();
  }

  override buildListRequest({ main = "", pageSize, ids }: ListParams): AnyRecord {
    const limit = Number(pageSize) || PAGE;
    return { partnershipId: this.partnershipId, pageSize: limit, filter: { main, limit }, ...(ids?.length && { ids }) };
  }

  override async crudList(params: ListParams = {}): Promise<Row[]> {
    return this.partnershipId ? super.crudList(params) : [];
  }

  override crudListByIds(ids: string[]): Promise<Row[]> {
    return this.crudList({ ids });
  }

  override prepareRecord(row: Row): AnyRecord {
    return { ...row, partnershipId: this.partnershipId };
  }
}

export class PartnershipContactService extends AgreementList<PartnershipContactJson> {
  constructor() {
    super({
      calls: contactCalls,
      entityKey: "partnershipContact",
      findGridColumns: [{ name: "personName", caption: "Titular" }],
    });
  }

  override getModel(): PartnershipContactJson {
    const none = null as unknown as undefined;
    return { id: none, partnershipId: this.partnershipId, personId: none, personName: none };
  }
}

export class PartnershipProfessionalService extends AgreementList<PartnershipProfessionalJson> {
  constructor() {
    super({
      calls: professionalCalls,
      entityKey: "partnershipProfessional",
      findGridColumns: [{ name: "personName", caption: "Profissional" }],
    });
  }
}

export class PartnershipServiceService extends AgreementList<PartnershipServiceJson> {
  /** Save only changed members: one user may change a price while another changes the share. */
  override updatesWholeRecord = false;

  constructor() {
    super({
      calls: serviceCalls,
      entityKey: "partnershipService",
      findGridColumns: [
        { name: "serviceName", caption: "Serviço" },
        { name: "amount", caption: "Valor", type: "currency" },
        { name: "commission", caption: "Repasse", type: "currency" },
      ],
    });
  }

  /** The services in use, unless the filter names another situation. */
  situacaoDoFiltro({ situacao, conditions = [] }: ListParams = {}): string {
    const named = (conditions as AnyRecord[]).find(({ fieldName, value }) => fieldName === "situacao" && value);
    return String(situacao || named?.value || "active");
  }

  /** The gateway leaves the others out: else a page could be full of services that are switched off. */
  override buildListRequest(params: ListParams): AnyRecord {
    const { filter, ...request } = super.buildListRequest(params) as { filter: AnyRecord };
    const value = { active: "false", inactive: "true" }[this.situacaoDoFiltro(params)];
    return {
      ...request,
      filter: { ...filter, ...(value && { conditions: [{ fieldName: "inactive", operator: "EQUALS", value }] }) },
    };
  }

  /** Rows asked for by id are answered, in use or not. */
  override crudListByIds(ids: string[]): Promise<PartnershipServiceJson[]> {
    return this.crudList({ ids, situacao: "all" });
  }
}

/** The agreement's services as item entry reads them: what the agreement charges is their price. */
export class PartnershipServiceLookupService extends PartnershipServiceService {
  override internalFilters = [{ name: "partnershipId", type: "textbox" }];

  mapForServicoLookup(row: PartnershipServiceJson) {
    return (
      row && {
        ...row,
        partnershipServiceRowId: row.id,
        id: row.serviceId ?? "",
        nome: row.serviceName ?? "",
        valorUnitario: Number(row.amount ?? 0),
        un: "UN",
      }
    );
  }

  /** Also what `crudListByIds` answers. */
  override async crudList(params: ListParams = {}) {
    return (await super.crudList(params)).map((row) => this.mapForServicoLookup(row));
  }
}
