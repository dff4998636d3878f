/** The people and the ready texts of the support center. */
import { AutoReplyService as autoReplies } from "#schema/supportcenter/autoreply/autoreply_calls.js";
import type { FindFilter } from "@/core/services/BaseService";
import type { AutoReplyJson } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { DepartmentService as departments } from "#schema/supportcenter/department/department_calls.js";
import type { DepartmentJson } from "#schema/supportcenter/department/department_pb.js";
import { OperatorService as operators } from "#schema/supportcenter/operator/operator_calls.js";
import type { OperatorJson, OperatorPreferencesJson } from "#schema/supportcenter/operator/operator_pb.js";
import { QuickReplyService as quickReplies } from "#schema/supportcenter/quickreply/quickreply_calls.js";
import type { QuickReplyJson } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type AnyRecord, BaseService, type ListParams } from "@/core/services/BaseService";
import { autoReplyFields, departmentFields, quickReplyFields } from "./fields";

/**
 * One text box named "main", as the search text is called that `listRequest` puts into the filter.
 */
const search = (label: string): FindFilter[] => [{ type: "textbox", width: "400px", name: "main", label }];

/** The filter always travels whole. */
const listRequest = ({
  ids,
  main = "",
  conditions = [],
  orConditions = [],
  limit,
  page,
  orderBy,
}: ListParams): AnyRecord => ({
  filter: { main, conditions, orConditions, limit, page, ...(orderBy && { orderBy }) },
  ...(ids?.length && { ids }),
});

/**
 * Departments, in the pattern that quick replies and automatic replies follow too: the constructor
 * gives the base class the calls, fields, search and columns, `getModel` gives an empty record,
 * and `buildListRequest` shapes the query.
 */
export class DepartmentService extends BaseCrudService<DepartmentJson> {
  constructor() {
    super({
      calls: departments,
      entityKey: "department",
      filterModule: "supportcenter.department",
      fields: departmentFields,
      findFilters: search("Consulta por nome"),
      findGridColumns: gridColumns(departmentFields, {
        name: {},
        description: {},
        email: {},
        isDefault: { width: 80 },
      }),
    });
    this.resourceUrl = "/supportcenter/departments";
    this.setRecord();
  }

  /**
   * A new department has no operators and is not the default one.
   */
  override getModel(): DepartmentJson {
    return { name: "", description: "", email: "", isDefault: false, operatorIds: [] };
  }

  /**
   * Missing search text and conditions are sent as "" and empty lists. `orderBy` goes only when
   * set, and `ids`, which stand beside the filter, only when there are some.
   */
  override buildListRequest(params: ListParams): AnyRecord {
    return listRequest(params);
  }
}

/**
 * Adds to the common pattern two short ways for callers that need no form: `listar` and `salvar`.
 */
export class QuickReplyService extends BaseCrudService<QuickReplyJson> {
  constructor() {
    super({
      calls: quickReplies,
      entityKey: "quickReply",
      filterModule: "supportcenter.quickreply",
      fields: quickReplyFields,
      findFilters: search("Consulta por atalho ou frase"),
      findGridColumns: gridColumns(quickReplyFields, { shortcut: { width: 200 }, message: { width: "*" } }),
    });
    this.resourceUrl = "/supportcenter/quickreplies";
    this.setRecord();
  }

  override getModel(): QuickReplyJson {
    return { shortcut: "", message: "" };
  }

  override buildListRequest(params: ListParams): AnyRecord {
    return listRequest(params);
  }

  /**
   * Sets no search, conditions, limit or page of its own.
   */
  listar(): Promise<QuickReplyJson[]> {
    return this.crudList({});
  }

  /**
   * Replaces the service's current record, so an edit in progress on the same instance is lost.
   * Fields missing in the argument come from the empty model. A record with an id is updated; one
   * without, or with an empty one, is created.
   */
  async salvar(record: QuickReplyJson): Promise<QuickReplyJson> {
    this.record = { ...this.getModel(), ...record };
    return (await (this.record.id ? this.crudUpdate() : this.crudCreate())).record;
  }
}

/**
 * Follows the department pattern and adds no methods of its own.
 */
export class AutoReplyService extends BaseCrudService<AutoReplyJson> {
  constructor() {
    super({
      calls: autoReplies,
      entityKey: "autoReply",
      filterModule: "supportcenter.autoreply",
      fields: autoReplyFields,
      findFilters: search("Consulta por nome"),
      findGridColumns: gridColumns(autoReplyFields, { name: { width: 220 }, message: { width: "*" } }),
    });
    this.resourceUrl = "/supportcenter/autoreplies";
    this.setRecord();
  }

  override getModel(): AutoReplyJson {
    return { name: "", message: "" };
  }

  override buildListRequest(params: ListParams): AnyRecord {
    return listRequest(params);
  }
}

/**
 * Built on `BaseService` directly, so the calls for reading, storing and deleting are written out
 * here. Besides records it keeps what the last list said of presence and load.
 */
export class OperatorService extends BaseService<OperatorJson> {
  override resourceUrl = "/supportcenter/operators";
  override filterModule = "supportcenter.operator";
  /** Users whose console is open. */
  onlineUserIds: string[] = [];
  /** How many conversations each user has. */
  openCases: Record<string, number> = {};

  override getModel(): OperatorJson {
    // New operators start active and belong to no department.
    return { id: "", userId: "", name: "", email: "", active: true, maxConcurrentChats: 0, departmentIds: [] };
  }

  /**
   * One answer brings three things: the operators are returned, while the open consoles and the
   * conversation counts go into the fields above. Both fields are replaced whole, and become empty
   * if the answer lacks them, so read them only after this call.
   */
  override async crudList({ onlyActive = false }: { onlyActive?: boolean } = {}): Promise<OperatorJson[]> {
    const {
      operatorList = [],
      onlineUserIds = [],
      openCases = {},
    } = await this.call(operators.list, { filter: {}, ...(onlyActive && { onlyActive }) }, { skipDedup: true });
    this.onlineUserIds = onlineUserIds;
    this.openCases = openCases;
    return operatorList;
  }

  /** As stored: lists show whoever is away as switched off. */
  async getOperator(id = "") {
    // Undefined if the answer holds no operator; the same goes for creating and updating.
    return (await this.call(operators.get, { id })).operator;
  }

  async createOperator(operator: OperatorJson) {
    return (await this.call(operators.create, { operator })).operator;
  }

  async updateOperator(operator: OperatorJson) {
    // The id goes twice, beside the record and within it, so the operator must already have one.
    return (await this.call(operators.update, { id: operator.id, operator })).operator;
  }

  /**
   * Without an argument it deletes the current record. It gives true or rejects, never false.
   */
  override async crudDelete(id = this.record.id): Promise<boolean> {
    await this.call(operators.delete, { id });
    return true;
  }

  async getMyPreferences(): Promise<OperatorPreferencesJson> {
    // An answer without preferences becomes an empty object, so callers can read fields without a
    // check.
    return (await this.call(operators.myPreferences, {})).preferences ?? {};
  }

  /**
   * `paths` names the fields that the change is meant for and travels as the update mask. With an
   * empty list no mask is sent at all, rather than an empty one. The result is the preferences
   * from the answer, not the ones passed in.
   */
  async updateMyPreferences(
    preferences: OperatorPreferencesJson,
    paths: string[] = [],
  ): Promise<OperatorPreferencesJson> {
    return (
      (await this.call(operators.updateMyPreferences, { preferences, ...(paths.length && { updateMask: { paths } }) }))
        .preferences ?? {}
    );
  }

  listMyPhrases() {
    // Gives the whole answer, unlike the preference methods, which unwrap theirs.
    return this.call(operators.myPhrases, {});
  }

  /**
   * `screenId` is required, so a state is always reported for one screen and not just for the
   * user.
   */
  updatePresence(state: { available: boolean; leaving?: boolean; viewingCaseId?: string; screenId: string }) {
    return this.call(operators.updatePresence, state, { skipDedup: true });
  }
}
