/*
 * Runs the record form's logic against services that keep their data in memory, with the dialogs
 * mocked. Most tests start from `editedAna`, which opens a detail, loads a record and changes it.
 * They then compare what the service was sent, which notices and events came out, and what the
 * status and record are afterwards. The `events` and dialog mocks are shared by the tests and
 * reset before each, so a test that reaches a question has to supply its answer first.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { nextTick } from "vue";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { BaseService, type AnyRecord, type ServiceOptions } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import type { DetailOptions } from "./record/options";
import { type CrudDetail, useCrudDetail } from "./useCrudDetail";

// Without an answer from the test these mocks return undefined; the notices are read back from
// their recorded calls.
vi.mock("@/core/dialogs", () => ({ $alert: vi.fn(), $confirm: vi.fn(), $showMessage: vi.fn() }));

/**
 * Cuts all shared references, so typing into the form later cannot alter what the server list or
 * the log of sent records holds.
 */
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T;

type Sent = [operation: string, record: AnyRecord];

/** A register whose server is a list in memory. */
class People extends BaseService {
  /**
   * Operations in the order in which they reached the server, each with the record as it was then.
   */
  sent: Sent[] = [];
  /**
   * Ana comes with one nested row and Caio with none; any other id, such as "77", stands for a
   * record that is gone.
   */
  stored: AnyRecord[] = [
    { id: "1", nome: "Ana", dependentes: [{ id: "1", nome: "Bia" }] },
    { id: "2", nome: "Caio", dependentes: [] },
  ];
  dependentes: BaseService;
  telefones: BaseService;

  /**
   * The class for the first nested list can be chosen: with BaseService its rows are saved inside
   * the person, with Rows they go to the server singly. The record is set here because `getModel`
   * is an instance field, which gets its value only after `super()` has returned.
   */
  constructor(children: new (options: ServiceOptions) => BaseService = BaseService) {
    super();
    this.dependentes = new children({ parent: this, parentField: "dependentes" });
    this.telefones = new BaseService({ parent: this.dependentes, parentField: "telefones" });
    this.record = this.getModel();
  }
  /**
   * Builds a new object and a new array at each call, so rows added to one new record do not turn
   * up in the next.
   */
  override getModel = (): AnyRecord => ({ nome: "", dependentes: [] });
  /**
   * An unknown id yields an empty list, not an error.
   */
  override crudListByIds = async (ids: string[]) => copy(this.stored.filter(({ id }) => ids.includes(id)));
  /**
   * The identifier "9" comes from the server alone; finding it in a record proves that the answer
   * was taken over.
   */
  override crudCreate = async () => this.answer("create", { ...this.record, id: "9" });
  override crudUpdate = async () => this.answer("update", this.record);
  /**
   * Leaves `stored` as it is: tests see a deletion in `sent`, in the service's own list and in the
   * events. The two warnings are there for the message shown afterwards.
   */
  override crudDelete = async (id?: string) => {
    this.sent.push(["delete", { id }]);
    return { avisos: ["Primeiro", "Segundo"] };
  };
  /**
   * Makes two copies, one for the log and one for the answer, so neither changes along with the
   * record in the form.
   */
  private async answer(operation: string, record: AnyRecord) {
    this.sent.push([operation, copy(record)]);
    return { record: copy(record) };
  }
}

/** Rows that the server takes one by one. */
class Rows extends BaseService {
  sent: Sent[] = [];
  override crudCreate = async () => this.answer("create", { ...this.record, id: "r9" });
  override crudUpdate = async () => this.answer("update", this.record);
  override crudDelete = async () => true;
  /**
   * The label takes the parent's identifier at the moment of the call. "create of 9" therefore
   * shows that the parent had been stored before its row; otherwise the identifier would not be
   * there yet.
   */
  private async answer(operation: string, record: AnyRecord) {
    this.sent.push([`${operation} of ${this.parent!.record.id}`, { ...record }]);
    return { record: { ...record } };
  }
}

/**
 * Receives what each opened detail emits, those of a parent and its nested list alike.
 */
const events = vi.fn();
/**
 * Reduces each notice to one text: the string itself, else its title, else its message.
 */
const notices = () =>
  vi
    .mocked($showMessage)
    .mock.calls.map(([notice]) => (typeof notice === "string" ? notice : (notice.title ?? notice.message)));
const eventNames = () => events.mock.calls.map(([name]) => name);

/**
 * A detail counts as a child as soon as it gets a `parentDetail`. Values in `options.crudForm` are
 * spread last and win over both defaults. The listener is what lets a change announced by the
 * service reach `markChanged`.
 */
function open(schema: BaseService, options: Partial<DetailOptions> = {}): CrudDetail {
  const crudForm = { isChild: Boolean(options.parentDetail), hasPermission: () => true, ...options.crudForm };
  const detail = useCrudDetail({ schema, ...options, crudForm }, events);
  schema.on("onRecordChange", detail.markChanged);
  return detail;
}

// Resetting also removes answers given to `$confirm`, so none leaks into the next test. The
// console is silenced after the reset, which would otherwise undo the empty implementation.
beforeEach(() => {
  vi.resetAllMocks();
  vi.spyOn(console, "error").mockImplementation(() => {});
});

/** Ana in the form, with a change of her name. */
async function editedAna(options?: Partial<DetailOptions>) {
  const people = new People();
  const detail = open(people, options);
  await detail.loadRecords([{ id: "1" }]);
  detail.startEditing();
  people.record.nome = "Ana Maria";
  // Drops the events of loading and editing, so a test's list of names starts with what it does
  // itself.
  events.mockClear();
  return { people, detail };
}

describe("saving", () => {
  // The second call comes while the first is still running: it resolves to false and shows
  // "Aguarde", which is why that notice precedes the one about success.
  it("sends one save for two quick clicks, and says so once", async () => {
    const { people, detail } = await editedAna();
    expect(await Promise.all([detail.guardedSave(), detail.guardedSave()])).toEqual([true, false]);
    expect(people.sent).toHaveLength(1);
    expect(notices()).toEqual(["Aguarde", "Registro salvo com sucesso!"]);
    expect(eventNames()).toEqual(["beforeSave", "save"]);
    expect([detail.status.value, detail.hasUnsavedChanges()]).toEqual(["view", false]);
  });

  // The same form is listed twice but its error appears once, and the null entry is skipped.
  // `validateWithErrors` outweighs a `validate` that says true; a form with only `validate` gets
  // the general entry "Campo". Unlike `guardedSave`, `save` rejects.
  it("lists what the forms refuse, once each, and sends nothing", async () => {
    const errors = [{ campo: "Nome", mensagens: ["Obrigatório"] }];
    const telling = { validateWithErrors: () => ({ isValid: false, errors }), validate: () => true };
    const { people, detail } = await editedAna({
      formsValidation: [telling, null, { validate: () => false }, telling],
    });
    await expect(detail.save()).rejects.toMatchObject({ message: "Campos obrigatórios não preenchidos" });
    expect(detail.validationSummary.value).toEqual([...errors, { campo: "Campo", mensagens: ["Valor inválido"] }]);
    expect([people.sent, people.record.nome, detail.status.value]).toEqual([[], "Ana Maria", "edit"]);
  });

  // A refusal in `confirmSave` is no failure: the result is false, with neither a request nor a
  // notice.
  it("says nothing about a save that the user refused", async () => {
    const { people, detail } = await editedAna({
      crudForm: { isChild: false, hasPermission: () => true, confirmSave: async () => false },
    });
    expect(await detail.guardedSave()).toBe(false);
    expect([people.sent, notices()]).toEqual([[], []]);
  });

  // An error that the server reports gives a notice, whereas a missing answer gives an alert and
  // no notice. In both cases the form stays in "edit" with its changes, so the user can try again.
  it.each([
    [errorRecord("CPF inválido", { code: 3, messageList: ["CPF inválido"] }), ["Documento não foi salvo"], 0],
    [errorRecord("O servidor não respondeu", { code: "NO_RESPONSE", timeout: true }), [], 1],
  ])("keeps what was typed when the server fails: %s", async (failure, titles, alerts) => {
    const { people, detail } = await editedAna();
    people.crudUpdate = () => Promise.reject(failure);
    expect(await detail.guardedSave()).toBe(false);
    expect([people.record.nome, detail.status.value, detail.hasUnsavedChanges()]).toEqual(["Ana Maria", "edit", true]);
    expect(notices()).toEqual(titles);
    expect($alert).toHaveBeenCalledTimes(alerts);
  });

  // The same error is met twice. With `onLine` false nothing can have been stored, so the text
  // speaks of the connection; once the stub is gone, the text warns that the save may have gone
  // through.
  it("says that a record may have been stored only where it left the computer", async () => {
    const { people, detail } = await editedAna();
    people.crudUpdate = () => Promise.reject(errorRecord("Sem resposta", { code: "NO_RESPONSE" }));
    vi.stubGlobal("navigator", { onLine: false });
    await detail.guardedSave();
    vi.unstubAllGlobals();
    await detail.guardedSave();
    const [offline, lost] = vi.mocked($alert).mock.calls.map(([options]) => (options as { text: string }).text);
    expect([offline, lost]).toEqual([
      "Você está sem conexão com a internet. Confira a rede e tente de novo.",
      "A gravação pode ter sido concluída. Confira na listagem antes de salvar de novo.",
    ]);
  });

  // The mocked alert is passed on to the real store, so the test can see the box open after the
  // failed save and close after the successful one. The store needs an active Pinia because no
  // component is mounted here.
  it("asks nobody to look up what a later try has stored by itself", async () => {
    setActivePinia(createPinia());
    const box = useAlertStore();
    vi.mocked($alert).mockImplementationOnce((options) => box.show({ message: (options as { text: string }).text }));
    const { people, detail } = await editedAna();
    const { crudUpdate } = people;
    people.crudUpdate = () => Promise.reject(errorRecord("Sem resposta", { code: "NO_RESPONSE" }));
    await expect(detail.save({ inBackground: true })).rejects.toThrow();
    expect(box.visible).toBe(true);
    people.crudUpdate = crudUpdate;
    await detail.save({ inBackground: true });
    expect(box.visible).toBe(false);
  });

  // The callback receives the record as the server answered it, with "9" as its identifier, and
  // not merely what was typed.
  it("hands a record that a lookup asked for back to it", async () => {
    const lookupRecordCreated = vi.fn();
    const people = new People();
    const detail = open(people, {
      crudForm: { isChild: false, hasPermission: () => true, lookupMode: "new", lookupRecordCreated },
    });
    detail.newRecord();
    people.record.nome = "Duda";
    await detail.guardedSave();
    expect(lookupRecordCreated).toHaveBeenCalledWith(expect.objectContaining({ id: "9", nome: "Duda" }));
  });

  // Text made of digits and dots fills the code without its dots, so "0713.33.99" becomes
  // "07133399"; other text goes into the description. The model is replaced before `newRecord` so
  // that the new record has these two fields.
  it.each([
    ["0713.33.99", { codigo: "07133399", descricao: "" }],
    ["Feijão", { codigo: "", descricao: "Feijão" }],
  ])("starts a table's row with %o where people look for it", (text, expected) => {
    const table = new People();
    table.getModel = () => ({ codigo: "", descricao: "" });
    open(table, {
      crudForm: { isChild: false, hasPermission: () => true, lookupMode: "new", lookupText: () => text },
    }).newRecord();
    expect(table.record).toMatchObject(expected);
  });
});

describe("leaving", () => {
  // "confirm" saves and leaves, "extra" leaves with the old name back in the record, and a
  // rejected question means staying with the change intact.
  it.each([
    ["confirm", true, "Ana Maria", ["update"]],
    ["extra", true, "Ana", []],
    ["cancel", false, "Ana Maria", []],
  ])("asks about changes: %s", async (answer, leaves, nome, operations) => {
    const { people, detail } = await editedAna();
    vi.mocked($confirm).mockImplementation(() =>
      answer === "cancel" ? Promise.reject("cancel") : Promise.resolve(answer as "confirm"),
    );
    expect(await detail.confirmLeaveIfPending()).toBe(leaves);
    expect([people.record.nome, people.sent.map(([operation]) => operation)]).toEqual([nome, operations]);
  });

  // The form refuses the save that the user agreed to, so `cancel` must not go on to the list; the
  // error stays visible in the summary.
  it("stays when the save that it offered fails", async () => {
    const { detail } = await editedAna({ formsValidation: { validate: () => false } });
    vi.mocked($confirm).mockResolvedValue("confirm");
    await detail.cancel();
    expect(eventNames()).not.toContain("selectTab");
    expect(detail.validationSummary.value).toHaveLength(1);
  });

  // The trailing space arrives while the status is still "view", so `startEditing` must not count
  // it as the user's change. Both calls of `cancel` then reach the list, hence two "selectTab"
  // events.
  it("asks nothing when nothing was changed", async () => {
    const people = new People();
    const detail = open(people);
    await detail.loadRecords([{ id: "1" }]);
    people.record.nome = "Ana "; // a field that tidies its value while it is drawn
    detail.startEditing();
    await detail.cancel();
    detail.newRecord();
    await nextTick();
    await detail.cancel();
    expect($confirm).not.toHaveBeenCalled();
    expect(eventNames().filter((name) => name === "selectTab")).toHaveLength(2);
  });

  // The announcement alone moves the status to "edit" and makes leaving ask, even though the
  // record equals its stored values. The status is read first, before the question is put.
  it("asks when somebody said that the record changed, though no difference shows", async () => {
    const people = new People();
    const detail = open(people);
    await detail.loadRecords([{ id: "1" }]);
    people.dispatch("onRecordChange", people.record);
    vi.mocked($confirm).mockRejectedValue("cancel");
    expect([detail.status.value, await detail.confirmLeaveIfPending()]).toEqual(["edit", false]);
  });

  // A screen opened from a lookup to create a record has no list of its own to go back to, so
  // `closeLookup` replaces the "selectTab" event.
  it("closes the lookup that wanted a new record", async () => {
    const closeLookup = vi.fn();
    const detail = open(new People(), {
      crudForm: { isChild: false, hasPermission: () => true, lookupMode: "new", closeLookup },
    });
    detail.newRecord();
    await detail.cancel();
    expect(closeLookup).toHaveBeenCalledOnce();
    expect(eventNames()).not.toContain("selectTab");
  });
});

describe("loading", () => {
  // Both resolvers are used straight away, so `loadRecords` has to reach the service before its
  // first wait. The answer for "1" arrives last and must be dropped, and the loading flag must
  // still end up false.
  it("shows the record asked for last, whichever answer comes last", async () => {
    const people = new People();
    const detail = open(people);
    const answers: (() => void)[] = [];
    people.crudListByIds = (ids) => new Promise((resolve) => answers.push(() => resolve([{ id: ids[0] }])));
    const loads = [detail.loadRecords([{ id: "1" }]), detail.loadRecords([{ id: "2" }])];
    answers[1]();
    answers[0]();
    await Promise.all(loads);
    expect([people.record.id, detail.isLoading.value]).toEqual(["2", false]);
  });

  // Without arguments the identifier is taken from the record in the form, here "2" from
  // `setRecord`, and not from the earlier load of "1".
  it("reloads the record in the form, also one that came there in another way", async () => {
    const { people, detail } = await editedAna();
    people.setRecord({ id: "2" });
    await detail.loadRecords();
    expect([people.record.nome, people.list.length]).toEqual(["Caio", 1]);
  });

  // The empty answer for "77" leads to a notice, to "gone" with the missing identifiers, and to
  // the list's tab.
  it("says that a record is gone and goes back to the list", async () => {
    const detail = open(new People());
    await detail.loadRecords([{ id: "77" }]);
    expect(notices()).toEqual(["Registro não carregado"]);
    expect(events).toHaveBeenCalledWith("gone", ["77"]);
    expect(events).toHaveBeenCalledWith("selectTab", "0");
  });
});

describe("on a slow line", () => {
  /** Holds an operation's answers back until the test lets them go. */
  function hold(people: People, operation: "crudListByIds" | "crudUpdate" | "crudDelete") {
    // The original has to be kept before it is replaced, or the wrapper would call itself. It runs
    // only after the release, so the request is held back too and `sent` stays empty until then.
    const real = people[operation] as (...args: never[]) => Promise<never>;
    // The Promise constructor runs its function at once, so `release` is set before it is
    // returned.
    let release!: () => void;
    const released = new Promise<void>((resolve) => (release = resolve));
    people[operation] = (async (...args: never[]) => (await released, real(...args))) as never;
    return release;
  }

  // While record "2" is on its way, editing, deleting, marking as changed and saving all have no
  // effect. The question is answered with yes, so a deletion that got through would show in
  // `sent`.
  it("nothing can be done with a record that another one is about to replace", async () => {
    const { people, detail } = await editedAna();
    detail.setRecordStatus("view");
    const release = hold(people, "crudListByIds");
    const loading = detail.loadRecords([{ id: "2" }]);
    vi.mocked($confirm).mockResolvedValue("confirm");
    detail.startEditing();
    await detail.deleteRecord();
    people.dispatch("onRecordChange", people.record);
    expect([await detail.guardedSave(), detail.status.value, people.sent]).toEqual([false, "view", []]);
    release();
    await loading;
    expect([people.record.nome, detail.isChanging.value]).toEqual(["Caio", false]);
  });

  // Leaving starts during the save and has to wait for its result; as the save succeeds, nothing
  // is left to ask about.
  it("leaving waits for the save under way, and asks only if that fails", async () => {
    const { people, detail } = await editedAna();
    const release = hold(people, "crudUpdate");
    const saving = detail.guardedSave();
    const leaving = detail.confirmLeaveIfPending();
    await nextTick();
    release();
    expect([await saving, await leaving]).toEqual([true, true]);
    expect($confirm).not.toHaveBeenCalled();
  });

  // The save is neither refused nor announced while the service is loading; it waits and goes out
  // once `setLoading(false)` is called.
  it("a save follows when the service has read to its end", async () => {
    const { people, detail } = await editedAna();
    people.setLoading(true);
    const saving = detail.guardedSave();
    await nextTick();
    expect([people.sent, notices()]).toEqual([[], []]);
    people.setLoading(false);
    expect([await saving, people.sent.length]).toEqual([true, 1]);
  });

  // Ana's deletion is confirmed but held back while Caio is loaded and edited. When it finishes,
  // "deleted" still names record "1", and the form keeps Caio with his unsaved name.
  it("a late deletion leaves the record alone that is open by then", async () => {
    const { people, detail } = await editedAna();
    vi.mocked($confirm).mockResolvedValue("confirm");
    const release = hold(people, "crudDelete");
    const deleting = detail.deleteRecord();
    await nextTick();
    detail.setRecordStatus("view");
    await detail.loadRecords([{ id: "2" }]);
    detail.startEditing();
    people.record.nome = "Caio César";
    release();
    await deleting;
    expect(events).toHaveBeenCalledWith("deleted", expect.objectContaining({ id: "1" }));
    expect([people.record.nome, detail.hasRecord.value, detail.hasUnsavedChanges()]).toEqual([
      "Caio César",
      true,
      true,
    ]);
  });

  // The name was typed, so it survives the reload, while the untouched `grupo` is taken from the
  // server. The values to compare with become the new ones: "Ana Maria" is now a change against
  // "Ana B.".
  it("a record that is read again keeps what is being typed, and takes the rest", async () => {
    const { people, detail } = await editedAna();
    people.stored[0] = { id: "1", nome: "Ana B.", grupo: "Caixa", dependentes: [] };
    await detail.loadRecords();
    expect(people.record).toMatchObject({ nome: "Ana Maria", grupo: "Caixa" });
    expect([people.oldRecord.nome, detail.status.value, detail.hasUnsavedChanges()]).toEqual(["Ana B.", "edit", true]);
  });

  // The answer is copied before `obs` is typed, so it lacks that field. Taking it over must add
  // `grupo` without wiping `obs`, which then counts as unsaved and keeps the status at "edit".
  it("a save that nobody asked for leaves the fields open, and what is typed until its answer stays a change", async () => {
    const { people, detail } = await editedAna();
    people.crudUpdate = async () => {
      const sent = copy(people.record);
      expect(detail.isEditing.value).toBe(true);
      people.record.obs = "Liga à tarde";
      return { record: { ...sent, grupo: "Caixa" } };
    };
    await detail.save({ inBackground: true });
    await nextTick();
    expect(people.record).toMatchObject({ nome: "Ana Maria", grupo: "Caixa", obs: "Liga à tarde" });
    expect([detail.status.value, detail.hasUnsavedChanges()]).toEqual(["edit", true]);
  });

  // The name is first put back to "Ana", so there is no difference when the step begins. Changes
  // made inside `absorb` would pass as the server's; `noteInput` tells it that the user was
  // typing.
  it("what is typed while a step of the server runs stays a change", async () => {
    const { people, detail } = await editedAna();
    people.record.nome = "Ana";
    await detail.absorb(async () => {
      detail.noteInput();
      people.record.nome = "Ana Maria";
    });
    expect([people.record.nome, detail.hasUnsavedChanges()]).toEqual(["Ana Maria", true]);
  });
});

describe("deleting", () => {
  // The warning from `deleteWarning` is added to the question, and the server's two `avisos` are
  // joined by a line break. The follow-up runs once, after a deletion that succeeded.
  it("shows the server's warnings on lines of their own", async () => {
    const { people, detail } = await editedAna();
    people.deleteWarning = () => "Ela tem pedidos.";
    vi.mocked($confirm).mockResolvedValue("confirm");
    const followUp = vi.fn();
    await detail.deleteRecord(followUp);
    expect(vi.mocked($confirm).mock.calls[0][0]).toBe("Excluir Registro? Ela tem pedidos.");
    expect($showMessage).toHaveBeenLastCalledWith(
      expect.objectContaining({ title: "Grupo de empresas", message: "Primeiro\nSegundo", time: 10_000 }),
    );
    expect([people.list, followUp.mock.calls.length]).toEqual([[], 1]);
  });

  // The answer "extra" opens the address in `to` and ends the deletion. The local `open` hides the
  // helper of the same name, so `editedAna` is called before it.
  it("leads to where the user can look first, and deletes nothing then", async () => {
    const { people, detail } = await editedAna();
    people.deleteWarning = () => ({ text: "Ela tem pedidos.", look: "Ver pedidos", to: "/pedidos" });
    vi.mocked($confirm).mockResolvedValueOnce("extra");
    const open = vi.fn();
    vi.stubGlobal("window", { open });
    await detail.deleteRecord();
    expect(open.mock.calls[0]![0]).toBe("/pedidos");
    expect(people.list).toHaveLength(1);
    vi.unstubAllGlobals();
  });

  // The first try ends at the question and is silent; the second is confirmed but rejected by the
  // server, which gives the single notice. Neither removes the record or emits "deleted".
  it("keeps the record when the user or the server says no", async () => {
    const { people, detail } = await editedAna();
    vi.mocked($confirm).mockRejectedValueOnce("cancel").mockResolvedValueOnce("confirm");
    await detail.deleteRecord();
    people.crudDelete = () => Promise.reject(errorRecord("Tem pedidos"));
    await detail.deleteRecord();
    expect([people.list.length, notices()]).toEqual([1, ["Documento não excluído"]]);
    expect(eventNames()).not.toContain("deleted");
  });
});

describe("nested lists", () => {
  // The parent is loaded before the nested detail is opened, so its rows are in place. It stays in
  // "view", which lets tests see whether work on a row changes it.
  async function anaWithRows(children?: typeof Rows) {
    const people = new People(children);
    const parentDetail = open(people);
    await parentDetail.loadRecords([{ id: "1" }]);
    const rows = people.dependentes;
    return { people, parentDetail, rows, detail: open(rows, { parentDetail }) };
  }

  // The row is put into the parent's record before the parent's update fails, and it stays there.
  // The second try must therefore find the row again, or "Davi" would be listed twice.
  it("saves a row with the record that holds it, and edits it again without adding it twice", async () => {
    const { people, rows, detail } = await anaWithRows();
    detail.newRecord();
    rows.record.nome = "Davi";
    people.crudUpdate = () => Promise.reject(errorRecord("Fora do ar"));
    expect(await detail.guardedSave()).toBe(false);
    expect(notices()).toEqual(["Documento não foi salvo"]);
    expect(await detail.guardedSave()).toBe(false);
    expect(people.record.dependentes.map((row: AnyRecord) => row.nome)).toEqual(["Bia", "Davi"]);
  });

  // The parent's form is not valid without a name, so saving the row succeeds with no request and
  // no notice, and the row waits in the parent's record. Once "Eva" is entered, a single "create"
  // carries both.
  it("leaves a new record that is not filled in alone", async () => {
    const people = new People();
    const reset = vi.fn();
    const parentDetail = open(people, { formsValidation: { validate: () => !!people.record.nome, reset } });
    parentDetail.newRecord();
    const detail = open(people.dependentes, { parentDetail });
    detail.newRecord();
    people.dependentes.record.nome = "Davi";
    expect(await detail.guardedSave()).toBe(true);
    expect([people.sent, notices(), people.record.dependentes.length]).toEqual([[], [], 1]);
    people.record.nome = "Eva";
    await parentDetail.guardedSave();
    expect(people.sent[0]).toEqual(["create", expect.objectContaining({ dependentes: [{ id: "1", nome: "Davi" }] })]);
  });

  // Saving the row first creates the parent, which gets "9", and only then sends the row. The
  // parent's list ends up with the row as the server answered it, with "r9".
  it("stores a new parent before a row that needs its identifier", async () => {
    const people = new People(Rows);
    const parentDetail = open(people);
    parentDetail.newRecord();
    people.record.nome = "Eva";
    const rows = people.dependentes as Rows;
    const detail = open(rows, { parentDetail });
    detail.newRecord();
    rows.record.nome = "Davi";
    expect(await detail.guardedSave()).toBe(true);
    expect(people.sent.map(([operation]) => operation)).toEqual(["create"]);
    expect(rows.sent).toEqual([["create of 9", expect.objectContaining({ nome: "Davi" })]]);
    expect(people.record.dependentes).toEqual([expect.objectContaining({ id: "r9", nome: "Davi" })]);
  });

  // Rows stored singly are already on the server when the save ends, so the parent must neither
  // switch to "edit" nor ask about changes on leaving.
  it("does not take rows that the server has for changes of their parent", async () => {
    const { parentDetail, rows, detail } = await anaWithRows(Rows);
    await detail.loadRecords({ list: rows.list, currentRecord: rows.list[0] });
    detail.startEditing();
    rows.record.nome = "Beatriz";
    await detail.guardedSave();
    expect([parentDetail.status.value, parentDetail.hasUnsavedChanges()]).toEqual(["view", false]);
  });

  // With rows that are saved inside their parent, deleting one sends nothing; it only takes the
  // row out of the parent's record, which then has a change to save.
  it("deletes a row of the record, which is then changed", async () => {
    const { people, parentDetail, rows, detail } = await anaWithRows();
    await detail.loadRecords({ list: rows.list, currentRecord: rows.list[0] });
    vi.mocked($confirm).mockResolvedValue("confirm");
    await detail.deleteRecord();
    expect([people.record.dependentes, people.sent]).toEqual([[], []]);
    expect(parentDetail.hasUnsavedChanges()).toBe(true);
    await parentDetail.confirmLeaveIfPending();
  });
});
