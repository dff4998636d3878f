/*
 * Lists, saves, deletes and prints raffles through remote calls, working on one current record
 * that the base class holds. Creating and updating send that record and then put the server's
 * answer in its place, so the caller goes on with what was stored. Listing goes one of two ways,
 * by ids or by a filter, and both yield an empty array when the answer has no list. Most calls
 * pass through `logged` with a text of their own for the failure.
 */
import { SorteioService as calls } from "#schema/sorteio/sorteio_calls.js";
import type { ResponseJson } from "#schema/report/report_pb.js";
import type { SorteioJson } from "#schema/sorteio/sorteio_pb.js";
import { BaseService, type ListParams } from "@/core/services/BaseService";
import { logged } from "@/core/services/errors";
import { sorteioFields } from "./fields";

/** Raffles: for every so much that somebody buys he gets a coupon. */
export class SorteioService extends BaseService<SorteioJson> {
  constructor() {
    super();
    this.calls = calls;
    this.entityKey = "sorteio";
    this.filterModule = "vendas.sorteio";
    this.fields = sorteioFields;
    this.findGridColumns = [
      { name: "nome", caption: "Nome", width: "*" },
      { name: "aCada", caption: "A cada", type: "money", width: 130 },
    ];
    this.findFilters = [{ name: "main", type: "textbox", width: 400, label: "Consulta por nome" }];
    this.setRecord();
  }

  override getModel(): SorteioJson {
    return {
      id: null,
      createdAt: null,
      updatedAt: null,
      nome: null,
      aCada: null,
      cupomImpressao: null,
    } as unknown as SorteioJson;
  }

  override async crudList({
    ids,
    main = "",
    conditions = [],
    orConditions = [],
    limit,
    page,
  }: ListParams = {}): Promise<SorteioJson[]> {
    // Ids win over every other parameter. An empty array is truthy too, so it also takes this way
    // and not the filter.
    if (ids) return this.crudListByIds(ids);
    // The conditions are copied, so the filter shares no array with the caller. A `limit` or
    // `page` of 0 is left out, just like a missing one.
    const filter = {
      main,
      conditions: [...conditions],
      orConditions: [...orConditions],
      ...(limit && { limit }),
      ...(page && { page }),
    };
    return (await logged("Erro ao listar sorteios:", this.call(calls.list, { filter }))).sorteioList ?? [];
  }

  override async crudListByIds(ids: string[]): Promise<SorteioJson[]> {
    return (await logged("Erro ao listar sorteios por IDs:", this.call(calls.list, { ids }))).sorteioList ?? [];
  }

  /**
   * Common end of creating and updating: the answer becomes the current record. An answer without
   * `sorteio` hands an empty object to `setRecord`.
   */
  private taken({ sorteio = {} }: { sorteio?: SorteioJson }): { record: SorteioJson } {
    this.setRecord(sorteio);
    return { record: this.record };
  }

  override async crudCreate() {
    return this.taken(await logged("Erro ao criar sorteio:", this.call(calls.create, { sorteio: this.record })));
  }

  override async crudUpdate() {
    return this.taken(
      await logged("Erro ao atualizar sorteio:", this.call(calls.update, { id: this.record.id, sorteio: this.record })),
    );
  }

  /**
   * The default is read at the time of the call, so without an argument the current record is the
   * one deleted.
   */
  override async crudDelete(id = this.record.id): Promise<boolean> {
    const answer = await logged("Erro ao excluir sorteio:", this.call(calls.delete, { id }));
    return (answer as { success?: boolean }).success ?? true;
  }

  async imprimir(id: string, cuponsIds: string[]): Promise<ResponseJson | undefined> {
    return (await logged("Erro ao imprimir sorteio:", this.call(calls.imprimir, { id, cuponsIds }))).response;
  }

  /**
   * Asks for 50 coupons a page and hands back the call's answer as it is, without `logged`.
   */
  listCupons(id: string, page = 1) {
    return this.call(calls.listCupons, { id, filter: { limit: 50, page } });
  }
}
