/*
 * Pins down how a service keeps its current record, its list and its parent's record in step. The
 * first groups need no server: they either save rows locally into the parent's record or assign
 * stub operations such as `crudCreate` to the instance. The last group runs the real register
 * operations over a replaced `request` and compares the verb, path and body that would be sent. In
 * most tests a record is made current, edited through `service.record` and saved; then record,
 * list and baseline are compared, because a save has to update them together.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { effect } from "vue";
import { TagService as calls } from "#schema/tag/tag_calls.js";
import type { TagJson } from "#schema/tag/tag_pb.js";
import { BaseCrudService } from "./BaseCrudService";
import { type AnyRecord, BaseService, type ServiceOptions } from "./BaseService";
import { effort } from "./effort";

/**
 * Three levels: `lots` hangs below `items`, and `items` below the order. The path "lots" is
 * therefore read from the current item, not from the order.
 */
class OrderService extends BaseService {
  items = new BaseService({ parent: this, parentField: "data.items" });
  lots = new BaseService({ parent: this.items, parentField: "lots" });

  constructor(options?: ServiceOptions) {
    super(options);
    // Stands here because `items` and `lots` are created only after `super` returns. In a base
    // constructor, the record would be set before any child had registered for its rows.
    this.setRecord();
  }

  override getModel() {
    return { id: null, name: "" };
  }
}

describe("what a screen sees", () => {
  it("changes at once, in fields of subclasses too", () => {
    const service = new (class extends BaseService {
      total = 0;
      add = () => void this.total++;
    })();
    let seen = "";
    // Vue runs a bare effect once at once and again synchronously on each tracked change, so
    // `seen` is current without waiting for `nextTick`.
    effect(() => (seen = `${service.list.length} ${service.record.name} ${service.total} ${service.loadingMessage}`));
    service.setList([{ id: "1", name: "a" }]);
    service.select(0);
    service.record.name = "b";
    service.add();
    service.loadingMessage = "Aguarde";
    expect(seen).toBe("1 b 1 Aguarde");
  });

  // Setting the list comes first in the measured work, so 9,999 rows remain however often it is
  // run. The id sought belongs to the last row, the farthest one for a search from the front.
  it("is there at once with 10,000 rows", async () => {
    const service = new BaseService();
    const rows = Array.from({ length: 10_000 }, (_, n) => ({
      id: String(n),
      name: "x",
      tags: ["a"],
      fields: { userId: "1" },
    }));
    const work = () => {
      service.setList(rows);
      service.select(service.getIndexByRecord({ id: "9999" }));
      service.remove();
    };
    expect(await effort(work)).toBeLessThan(50);
    expect(service.list).toHaveLength(9999);
  });
});

describe("the current record", () => {
  it("is a copy, completed by the service, and the baseline of unsaved changes", () => {
    const service = new OrderService();
    // Assigned after the constructor has set its record, so it first acts on the next `setRecord`.
    // It runs before the baseline is taken, which is why the added `tags` do not count as a
    // change.
    service.setModel = (record: AnyRecord) => void (record.tags ??= []);
    const given = { id: "1", name: "a", data: { items: [{ id: "1" }] } };
    service.setRecord(given);
    expect(service.record.tags).toEqual([]);
    expect(service.recordChanged()).toBe(false);
    // An empty text in a member that the baseline lacks is no change; otherwise merely touching an
    // empty input would mark the record as edited.
    service.record.note = "";
    expect(service.recordChanged()).toBe(false);
    service.record.data.items[0].id = "2";
    expect(service.recordChanged()).toBe(true);
    expect(given.data.items[0].id).toBe("1");
    service.syncBaseline();
    expect(service.recordChanged()).toBe(false);
  });

  it("starts anew, empty or as a copy without identity", () => {
    const service = new OrderService();
    const loaded = vi.fn();
    service.onAfterLoad = loaded;
    service.setRecord({ id: "1", name: "a", createdAt: "2024", padrao: true, data: { items: [{ id: "1" }] } });
    // The copied values are laid over the new model after the baseline was taken, so a clone
    // counts as changed from the start. Nested rows keep their ids; the record itself loses its
    // own.
    service.cloneRecord();
    expect(service.record).toEqual({ id: null, name: "a", data: { items: [{ id: "1" }] } });
    expect(service.items.list).toEqual([{ id: "1" }]);
    expect([service.isNewRecord, service.recordChanged()]).toEqual([true, true]);
    service.newRecord();
    expect(service.record).toEqual({ id: null, name: "" });
    // One call comes from `cloneRecord`, which goes through `newRecord`, and one from `newRecord`
    // itself. `setRecord` alone does not call the handler.
    expect(loaded).toHaveBeenCalledTimes(2);
  });

  // With "shallow", the list's rows share `cliente` with the objects they came from. `setRecord`
  // still clones deeply, so selecting the row again brings back "a".
  it("is no part of the list before it is saved, however the list copies its rows", () => {
    const service = new BaseService({ listCloneStrategy: "shallow" });
    service.setList([{ id: "1", cliente: { nome: "a" } }]);
    service.select(0);
    service.record.cliente.nome = "b";
    service.select(0);
    expect(service.record.cliente.nome).toBe("a");
  });

  // The comparison is exact: anything but the lower-case "shallow" falls back to "deep".
  it.each([
    ["shallow", "shallow"],
    ["Shallow", "deep"],
    [undefined, "deep"],
  ])("is copied as %s says: %s", (listCloneStrategy, strategy) => {
    expect(new BaseService({ listCloneStrategy }).listCloneStrategy).toBe(strategy);
  });
});

describe("lists inside the parent's record", () => {
  // `newRecord` has to come first: it drops the previous row's id, without which `save` would
  // replace that row instead of adding one.
  const add = async (service: BaseService, row: AnyRecord) => {
    service.newRecord();
    Object.assign(service.record, row);
    return service.save();
  };

  it("number their rows, replace them and take them out", async () => {
    const order = new OrderService();
    const { items } = order;
    for (const name of ["a", "b", "c"]) await add(items, { name });
    items.select(0);
    items.remove();
    await add(items, { name: "d" });
    // After row "1" is removed, "2" and "3" remain. An id made from the row count would be "3"
    // again and overwrite "c", so the new row has to get "4".
    expect(items.list.map(({ id }) => id)).toEqual(["2", "3", "4"]);
    items.select(2);
    items.record.name = "D";
    await items.save();
    // Saving twice must not add a row: the first save leaves the id in the record, by which the
    // second finds the same place.
    await items.save();
    expect(order.record.data.items.map(({ name }: AnyRecord) => name)).toEqual(["b", "c", "D"]);
    // Parent and child share one array, so a row that `remove` takes out of the list also
    // disappears from the order.
    expect(order.record.data.items).toBe(items.list);
  });

  it("find rows that another program stored without ids", async () => {
    const order = new OrderService();
    order.setRecord({ id: "1", data: { items: [{ name: "a" }, { name: "b" }] } });
    // Ids are given to the rows before the baseline is taken, so numbering them is no unsaved
    // change. Without an id, saving "B" would append a third row.
    expect(order.recordChanged()).toBe(false);
    order.items.select(order.items.getIndexByRecord(order.items.list[1]));
    order.items.record.name = "B";
    await order.items.save();
    expect(order.record.data.items.map(({ name }: AnyRecord) => name)).toEqual(["a", "B"]);
  });

  it("tell every record above them, the nearest first", async () => {
    const order = new OrderService();
    const told: string[] = [];
    order.on("onRecordChange", () => told.push("order"));
    order.items.on("onRecordChange", () => told.push("item"));
    await add(order.items, { name: "a" });
    // Saving the item has already told the order, so that entry is cleared before the lot is
    // added.
    told.length = 0;
    await add(order.lots, { number: "L1" });
    expect(told).toEqual(["item", "order"]);
    expect(order.items.record.lots).toEqual([{ id: "1", number: "L1" }]);
  });

  it("take their rows again when the record changes", () => {
    const order = new OrderService();
    order.setRecord({ id: "1", data: { items: [{ id: "1" }] } });
    expect(order.items.list).toEqual([{ id: "1" }]);
    order.setRecord({ id: "2" });
    expect(order.items.list).toEqual([]);
  });
});

describe("saving", () => {
  it("updates what has an id, creates the rest, and keeps everything after a failure", async () => {
    const service = new BaseService();
    service.crudCreate = vi.fn(async () => ({ record: { ...service.record, id: "9" } }));
    service.crudUpdate = vi.fn(async () => ({ record: { ...service.record, version: 2 } }));
    service.newRecord();
    service.record.name = "a";
    await service.save();
    expect([service.currentIndex, service.isNewRecord, service.list]).toEqual([0, false, [{ id: "9", name: "a" }]]);
    await service.save();
    expect(service.record).toEqual({ id: "9", name: "a", version: 2 });
    expect(service.crudCreate).toHaveBeenCalledTimes(1);

    // A record loaded by itself has no place in the list. Its save must leave row "9" alone,
    // although `currentIndex` still points there.
    service.setRecord({ id: "7", name: "lido à parte" });
    await service.save();
    expect(service.list).toEqual([{ id: "9", name: "a", version: 2 }]);

    // A rejected call never reaches the step that takes over the answer, so the typed name and the
    // old baseline both stay.
    service.crudUpdate = () => Promise.reject(new Error("Recusado"));
    service.record.name = "b";
    await expect(service.save()).rejects.toThrow("Recusado");
    expect(service.record.name).toBe("b");
    expect(service.recordChanged()).toBe(true);
  });

  // The new row is expected at index 1, the list's length before the save. Its id "b" was not
  // known then, so it is selected there.
  it("takes a nested row out of the parent's record that its call answers", async () => {
    const order = new OrderService();
    order.setRecord({ id: "1", data: { items: [{ id: "a" }] } });
    order.items.crudCreate = async () => ({
      record: { id: "1", data: { items: [{ id: "a" }, { id: "b", total: 5 }] } },
    });
    order.items.newRecord();
    await order.items.save();
    expect(order.items.record).toEqual({ id: "b", total: 5 });
    expect(order.record.data.items).toEqual([{ id: "a" }, { id: "b", total: 5 }]);
    expect(order.recordChanged()).toBe(false);
  });

  // The expected place is index 1. In the second case "a" stands there, already known, so the
  // first unknown row is taken; in the third there is none, and the index is limited to 0.
  it.each([
    ["at its end", ["a", "b"], "b"],
    ["at another place", ["b", "a"], "b"],
    ["merged into another row", ["a"], "a"],
  ])("takes the parent with its new total when the row stands %s", async (_, ids, current) => {
    const note = new BaseService();
    const rows = new BaseService({ parent: note, parentField: "produtos" });
    note.setRecord({ id: "n1", total: 10, obs: "", produtos: [{ id: "a" }] });
    note.record.obs = "digitado";
    const answer = { id: "n1", total: 25, obs: "do servidor", produtos: ids.map((id) => ({ id })) };
    for (const setsParent of [false, true]) {
      rows.crudCreate = async () => {
        // A `crudCreate` may set the parent itself before it answers. The new row is still
        // recognised, since the known ids were noted before the call; but "digitado" is gone, as
        // the parent was replaced before the merge.
        if (setsParent) note.setRecord(answer);
        return { record: answer };
      };
      rows.newRecord();
      await rows.save();
      expect(rows.list).toEqual(answer.produtos);
      expect(note.record).toMatchObject({
        total: 25,
        produtos: answer.produtos,
        ...(!setsParent && { obs: "digitado" }),
      });
      expect(rows.record.id).toBe(current);
      // Puts the list back to row "a" alone, so that "b" is unknown again in the second round.
      note.setRecord({ id: "n1", total: 10, produtos: [{ id: "a" }] });
    }
  });

  it("fails where nothing can be saved or deleted", async () => {
    await expect(new BaseService().save()).rejects.toMatchObject({ message: expect.stringContaining("gravar") });
    await expect(new BaseService().delete()).rejects.toMatchObject({ message: expect.stringContaining("excluído") });
    const refusing = new BaseService();
    // An answer that arrives is not yet a success: `success: false` fails just like a missing
    // operation.
    refusing.crudDelete = async () => ({ success: false, avisos: [] });
    await expect(refusing.delete()).rejects.toMatchObject({ message: expect.stringContaining("excluído") });
  });
});

describe("registers without code of their own", () => {
  class Tags extends BaseService<TagJson> {
    override calls = calls;
    override entityKey = "tag";
  }
  class Campaigns extends BaseCrudService {
    constructor() {
      super({
        entityKey: "campaign",
        collectionPath: "/marketing/campaigns",
        findFilters: [
          { name: "main", type: "textbox" },
          { name: "status", type: "textbox" },
          { name: "createdAtGte", type: "date" },
          { name: "createdAtLte", type: "date" },
        ],
      });
    }
    /**
     * `label` exists for the screen alone; `prepareRecord` takes it off again so that it is not
     * sent.
     */
    override mapRecord = (record: AnyRecord) => ({ ...record, label: `#${record.id}` });
    override prepareRecord = ({ label: _, ...record }: AnyRecord) => record;
  }
  const sent: unknown[][] = [];
  let answer: unknown;
  beforeEach(() => {
    sent.length = 0;
    // Replaces the transport below the operations, so paths and bodies are still built by the real
    // code. `answer` is read at the time of the request and has to be set before it.
    vi.spyOn(BaseService.prototype, "request").mockImplementation(async (url, verb, body) => {
      sent.push([verb, url, body]);
      return { data: answer } as never;
    });
  });

  it("offer their operations, others do not", () => {
    expect(new Tags().crudList).toBeTypeOf("function");
    const lists = new BaseService();
    expect([lists.crudList, lists.crudCreate, lists.crudUpdate, lists.crudDelete]).toEqual([
      undefined,
      undefined,
      undefined,
      undefined,
    ]);
  });

  it("call what the schema names", async () => {
    const tags = new Tags();
    answer = { tagList: [{ id: "2" }, { id: "1" }, { id: "3" }] };
    // The answer is out of order and holds a row too many: "3" is filtered out and the rest sorted
    // as asked. The empty list below sends no request, as `sent` shows.
    expect(await tags.getRecordsByIds(["1", "2"])).toEqual([{ id: "1" }, { id: "2" }]);
    expect(await tags.getRecordsByIds([])).toEqual([]);
    answer = { tag: { id: "7", name: "A" } };
    tags.newRecord();
    tags.record.name = "a";
    await tags.save();
    await tags.crudUpdate!({ updateMaskPaths: ["name"] });
    answer = { avisos: ["Também na filial"] };
    expect(await tags.delete()).toEqual(answer);
    const tag = { id: "7", name: "A" };
    expect(sent).toEqual([
      ["POST", "/tags/list", { filter: {}, ids: ["1", "2"] }],
      ["POST", "/tags", { tag: { name: "a" } }],
      ["PUT", "/tags", { id: "7", tag, updateMask: { paths: ["name"] } }],
      ["DELETE", "/tags/7", undefined],
    ]);
  });

  it("shape records and turn find filters into conditions, once for each field", async () => {
    const campaigns = new Campaigns();
    answer = { campaignList: [{ id: "1" }] };
    const conditions = [{ fieldName: "status", operator: "EQUALS", value: "2" }];
    expect(
      await campaigns.crudList({ main: "x", status: "1", createdAtLte: "2024-05-31T23:59:59-03:00", conditions }),
    ).toEqual([{ id: "1", label: "#1" }]);
    const { filter } = sent[0][2] as { filter: AnyRecord };
    // `status` was given twice, as "1" by the find filter and as "2" by a condition; the condition
    // wins. `createdAtLte` becomes an "LTE" on `createdAt`, while the unset `createdAtGte` adds
    // nothing.
    expect(filter.conditions).toEqual([
      conditions[0],
      expect.objectContaining({ fieldName: "createdAt", operator: "LTE", value: "2024-05-31T23:59:59-03:00" }),
    ]);
    answer = { campaign: { id: "1", name: "a" } };
    campaigns.setRecord(await campaigns.crudGet("1"));
    await campaigns.save();
    expect(sent.at(-1)).toEqual(["PUT", "/marketing/campaigns/1", { id: "1", campaign: { id: "1", name: "a" } }]);
  });

  it("show the answer of the latest query", async () => {
    const tags = new Tags();
    let late!: (rows: TagJson[]) => void;
    // The first query stays open until `late` is called. `find` reaches `crudList` before its
    // first wait, so `late` is already set when the second query has finished.
    tags.crudList = vi
      .fn(async (): Promise<TagJson[]> => [{ id: "new" }])
      .mockImplementationOnce(() => new Promise<TagJson[]>((resolve) => (late = resolve)));
    const first = tags.find({ main: "a" });
    await tags.find({ main: "ab" });
    late([{ id: "old" }]);
    await first;
    expect(tags.list).toEqual([{ id: "new" }]);
    await tags.find();
    expect(tags.crudList).toHaveBeenLastCalledWith({ main: "ab" });
  });
});
