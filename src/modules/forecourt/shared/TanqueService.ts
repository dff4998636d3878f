/*
 * Sets up the shared CRUD base for tanks, with a list request of its own and error texts for
 * tanks. The list, create, update, get and delete overrides run inside worded, which prefers the
 * server's message to the text given here. Listing by ids and loading all tanks both go through
 * crudList, so they get the same wording.
 */
import { TanqueService as calls } from "#schema/tanque/tanque_calls.js";
import type { ListRequestJson, TanqueJson } from "#schema/tanque/tanque_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, DeleteResult, ListParams, UpdateParams } from "@/core/services/BaseService";
import { worded } from "./failures";
import { counted, tankFields } from "./fields";

export class TanqueService extends BaseCrudService<TanqueJson> {
  override updatesWholeRecord = true;

  constructor() {
    super({
      calls,
      entityKey: "tanque",
      filterModule: "tanque",
      fields: tankFields,
      findGridColumns: gridColumns(tankFields, {
        numero: { width: 100 },
        nome: { width: "*", minWidth: 180 },
        produtoNome: { width: 240 },
        capacidade: { ...counted, width: 150 },
      }),
      findFilters: [{ name: "main", label: "Consulta por nome", type: "textbox", width: "400px" }],
    });
    this.setRecord();
  }

  override getModel(): TanqueJson {
    return { nome: "", produtoId: "", produtoNome: "", capacidade: 0 };
  }

  /** What the list sends: no page, since whoever asks relies on every tank being there. */
  override buildListRequest(criteria: ListParams = {}): AnyRecord {
    // Just these four criteria are passed on; a limit or page given by a caller is dropped here.
    const { main, conditions, ids, orderBy } = criteria;
    const filter = { ...(main && { main }), ...(conditions && { conditions }), ...(orderBy && { orderBy }) };
    // Empty parts are left out: {} gives {}, and { main: "S10" } gives { filter: { main: "S10" }
    // }. An empty ids array is still sent, as [].
    const request: ListRequestJson = {
      ...(Object.keys(filter).length > 0 && { filter: filter as ListRequestJson["filter"] }),
      ...(ids && { ids: Object.values(ids) }),
    };
    return request as AnyRecord;
  }

  override crudList(criteria: ListParams = {}): Promise<TanqueJson[]> {
    return worded("Falha ao listar tanques", () => super.crudList(criteria));
  }

  override crudListByIds(ids?: string[]): Promise<TanqueJson[]> {
    // With ids undefined the request carries no ids, which asks for all tanks.
    return this.crudList({ ids });
  }

  override crudCreate(record?: TanqueJson): Promise<{ record: TanqueJson }> {
    return worded("Falha ao criar tanque", () => super.crudCreate(record));
  }

  override crudUpdate(params?: UpdateParams): Promise<{ record: TanqueJson }> {
    return worded("Falha ao atualizar tanque", () => super.crudUpdate(params));
  }

  override crudGet(id: string): Promise<TanqueJson | undefined> {
    return worded("Falha ao buscar tanque", () => super.crudGet(id));
  }

  override crudDelete(id = this.record.id ?? ""): Promise<DeleteResult> {
    // Succeeds only if the server answers with the very id that was sent; another answer resolves
    // to false, while a failed call rejects.
    return worded("Falha ao excluir tanque", async () => (await this.call(calls.delete, { id })).id === id);
  }

  /** Every tank, each with its last measurement. */
  carregaTanques(): Promise<TanqueJson[]> {
    return this.crudList();
  }
}
