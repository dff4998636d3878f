// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { type Component, defineComponent, h, ref } from "vue";
import { $confirm } from "@/core/dialogs";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { useLoad } from "@/core/dialogs/useLoad";
import { filterService } from "@/core/filters/FilterService";
import { useAppStore } from "@/core/stores/app";
import { type AnyRecord, BaseService, type ListParams } from "@/core/services/BaseService";
import CrudScreen from "./CrudScreen.vue";
import type { SummaryItem } from "./summary";

// With no answer set, these give undefined; a test that needs the user's decision sets `$confirm`
// itself.
vi.mock("@/core/dialogs", () => ({ $alert: vi.fn(), $confirm: vi.fn(), $showMessage: vi.fn() }));
vi.mock("@/core/guests", () => ({ guestsOf: () => [], afterFirstScreen: async () => undefined }));
vi.mock("@/core/preferences/service", () => ({
  getUserPreference: async () => ({}),
  saveUserPreference: async () => {},
}));
// The grid is replaced by a plain list with one item per row. It emits events in the form the
// screen reads, with `data`, `key` and the DOM event, and exposes the methods called on a grid as
// empty ones.
vi.mock("@/core/kit/grid/Grid.vue", () => ({
  default: defineComponent({
    name: "GridStub",
    props: ["data", "columns"],
    emits: ["dblClick", "rowClick", "cellClick", "change"],
    setup(props, { emit, expose }) {
      expose({ selectRowsByKeys() {}, focus() {}, scrollToTop() {}, getColumns: () => [] });
      const event = (data: AnyRecord, target?: Element) => ({
        data,
        key: data.id,
        event: { target, preventDefault() {} },
      });
      return () =>
        h(
          "ul",
          (props.data as AnyRecord[]).map((row) =>
            h(
              "li",
              {
                onClick: () => emit("rowClick", event(row)),
                onDblclick: () => emit("dblClick", event(row)),
              },
              row.nome,
            ),
          ),
        );
    },
  }),
}));
// The dialog draws its content in place while it is open, so that `field` can find the form inside
// it.
vi.mock("@/core/kit/dialog/Dialog.vue", () => ({
  default: defineComponent({
    props: ["modelValue", "title"],
    setup:
      (props, { slots }) =>
      () =>
        props.modelValue ? h("dialog", { open: true }, [h("h1", props.title), slots.default?.()]) : null,
  }),
}));

/**
 * A schema whose rows lie in memory. `asked` keeps the parameters of each list request, so tests
 * can tell how often and with what the screen has read.
 */
class People extends BaseService {
  summaryItems?: SummaryItem[];
  asked: ListParams[] = [];
  stored: AnyRecord[] = [
    { id: "1", nome: "Ana" },
    { id: "2", nome: "Bia" },
  ];
  constructor() {
    super();
    this.findGridColumns = [{ name: "nome", caption: "Nome" }];
    // Class fields such as `getModel` are set only once `super()` has returned, so the record is
    // made here, with this class's model in place.
    this.setRecord();
  }
  override getModel = (): AnyRecord => ({ nome: "" });
  /**
   * Rows go out as copies. Otherwise typing into the open record would change the stored row too,
   * and a list would show edits that were never saved.
   */
  override crudList = async (params: ListParams = {}) => {
    this.asked.push(params);
    return this.stored.filter(({ id }) => !params.ids || params.ids.includes(id)).map((row) => ({ ...row }));
  };
  override crudCreate = async () => ({ record: { ...this.record, id: "9" } });
  override crudUpdate = async () => ({ record: { ...this.record } });
  override crudDelete = async () => true;
}

/**
 * Mounts the screen and waits until its first reading has settled. `part` takes the place of the
 * simple name input as the form. The screen hangs on the real page because focus and key presses
 * on the document need it there.
 */
async function open(props: object = {}, provide: Record<string, unknown> = {}, part?: Component) {
  const schema = new People();
  const screen = mount(CrudScreen, {
    props: { schema, screenName: "Pessoas", ...props },
    slots: { default: () => (part ? h(part) : h("input", { class: "nome", value: schema.record.nome })) },
    global: { provide },
    attachTo: document.body,
  });
  await flushPromises();
  const shell = screen.vm as unknown as Record<string, never> & {
    openRecord: (records: AnyRecord[]) => Promise<void>;
    newRecord: () => Promise<void>;
    currentMode: string;
  };
  // Searches anew at each call, since the form is drawn again as records change. A detail that
  // lies behind the list does not count as open.
  const field = () => screen.find<HTMLInputElement>(".tab-detail:not(.is-behind) .nome, dialog .nome");
  return { schema, screen, shell, field };
}

beforeEach(() => {
  setActivePinia(createPinia());
  sessionStorage.clear();
  vi.resetAllMocks();
  const store = useAppStore();
  // The user may consult "a.b" and nothing else, which the permission tests below build on.
  store.setCurrentOrg({ id: "org", permissions: { "a.b.consulta": true } });
});

it("lists once, and opens a record on a double click", async () => {
  const { schema, screen, shell, field } = await open();
  expect(screen.findAll("li").map((row) => row.text())).toEqual(["Ana", "Bia"]);
  // One request in all: mounting must not list a second time.
  expect([schema.asked.length, shell.currentMode]).toEqual([1, "search"]);
  await screen.findAll("li")[1].trigger("dblclick");
  await flushPromises();
  expect([field().element.value, shell.currentMode]).toEqual(["Bia", "detail"]);
  // The nesting reads: one event, with one argument, which is a list of one record.
  expect(screen.emitted("open-record")).toEqual([[[expect.objectContaining({ id: "2" })]]]);
});

it("has the form ready before a record is chosen, out of the page, and reads nothing for it until then", async () => {
  const drawn = vi.fn();
  const read = vi.fn(async () => ["Cliente"]);
  const Part = defineComponent(() => {
    drawn();
    const options = ref<string[]>([]);
    const load = useLoad();
    void load.run(read, (answer) => (options.value = answer));
    void loadOrTell("grupos", read, () => undefined);
    return () => h("label", ["Nome", h("input", { title: options.value.join() })]);
  });
  const { screen, shell } = await open({}, {}, Part);
  // The form is drawn some time after the list, so the test waits for it rather than counting on a
  // fixed number of ticks.
  await vi.waitFor(() => expect(drawn).toHaveBeenCalledOnce());
  await flushPromises();
  // The form has been drawn but is not in the document, and both of its loads are held back.
  expect([document.querySelector("label"), read.mock.calls.length]).toEqual([null, 0]);
  await shell.openRecord([{ id: "1" }]);
  await flushPromises();
  expect(screen.find(".tab-detail:not(.is-behind) label input").attributes("title")).toBe("Cliente");
  // Still drawn once, so opening shows the prepared form instead of building another. The two
  // reads are the one of `useLoad` and the one of `loadOrTell`.
  expect([drawn.mock.calls.length, read.mock.calls.length]).toEqual([1, 2]);
});

it.each(["overlay", "tabs", "modal", "side"])(
  "asks before another record takes the place of a changed one: %s",
  async (viewMode) => {
    const { schema, shell, field } = await open({ viewMode });
    await shell.openRecord([{ id: "1" }]);
    schema.record.nome = "Ana Maria";
    // Setting the member alone tells nobody; the event announces the change to the screen.
    schema.dispatch("onRecordChange", schema.record);
    // A rejected confirmation is the user's "cancel", so the first record and its edit have to
    // stay.
    vi.mocked($confirm).mockRejectedValue("cancel");
    await shell.openRecord([{ id: "2" }]);
    expect([field().element.value, vi.mocked($confirm).mock.calls.length]).toEqual(["Ana Maria", 1]);
  },
);

it("shows nothing to who may not see it, and offers only what is allowed", async () => {
  const denied = await open({ permissao: "x.y" });
  // The empty list of requests matters as much as the hint: without the permission nothing is even
  // read.
  expect([denied.screen.find(".crud-form-denied-hint").exists(), denied.schema.asked]).toEqual([true, []]);
  const { screen } = await open({ permissao: "a.b" });
  expect(screen.findAll(".crud-list__commands button").map((button) => button.text())).toEqual(["Abrir"]);
});

it("keeps a record from changes of who may only read it, and the lists inside it too", async () => {
  const { schema, screen, shell } = await open({ permissao: "a.b" });
  await shell.openRecord([{ id: "1" }]);
  // A change is announced on purpose, to show that even then no save button turns up.
  schema.dispatch("onRecordChange", schema.record);
  await flushPromises();
  const buttons = (place: { findAll: typeof screen.findAll }) => place.findAll("button").map((button) => button.text());
  expect(buttons(screen.find(".crud-detail__bar") as never)).not.toContain("Salvar");

  // The inner list gets no permission of its own; it has to learn from `formParent` that the
  // record may only be read.
  const rows = new BaseService({ parent: schema, parentField: "enderecos" });
  const list = mount(CrudScreen, { props: { schema: rows, mode: "child", formParent: shell as object } });
  expect(buttons(list)).not.toContain("Incluir");
  // The permissions change while the list is mounted, so "Incluir" must appear without opening the
  // screen again.
  useAppStore().setCurrentOrg({ id: "org", permissions: { "a.b.consulta": true, "a.b.altera": true } });
  await flushPromises();
  expect(buttons(list)).toContain("Incluir");
});

describe("opened by a lookup", () => {
  it("hands over the row that is clicked", async () => {
    const lookupRecordCreated = vi.fn();
    const { screen } = await open({ mode: "search" }, { lookupModeFromLookup: ref("consulta"), lookupRecordCreated });
    await screen.findAll("li")[0].trigger("click");
    // Screens of several parts pass on no event.
    expect(lookupRecordCreated).toHaveBeenCalledWith(expect.objectContaining({ id: "1" }));
    expect(screen.emitted("row-click")).toEqual([[expect.objectContaining({ id: "1" })]]);
    // In a lookup a single click chooses the row; opening it as well would put the form in the
    // way.
    expect(screen.emitted("open-record")).toBeUndefined();
  });

  it("starts a record with the typed text, and hands it over once it is saved", async () => {
    const lookupRecordCreated = vi.fn();
    const { schema, screen, field } = await open(
      {},
      { lookupModeFromLookup: ref("new"), lookupNewRecordText: ref("Duda "), lookupRecordCreated },
    );
    // The typed "Duda " arrives without its trailing blank, and no list is read because the form
    // opens directly.
    expect([field().element.value, schema.asked]).toEqual(["Duda", []]);
    // The fake create adds id "9", so the expected record proves that the lookup gets the saved
    // one and not the one typed.
    await (screen.vm as unknown as { save: () => Promise<void> }).save();
    expect(lookupRecordCreated).toHaveBeenCalledWith(expect.objectContaining({ id: "9", nome: "Duda" }));
  });

  // The typed text goes to the member that suits it and not simply to the name or description,
  // which stay empty. "11.222.333/0001-81" also loses its punctuation and arrives as
  // "11222333000181".
  it.each([
    ["84821010", { codigo: "84821010", descricao: "" }],
    ["11.222.333/0001-81", { cpfCnpj: "11222333000181", nome: "" }],
  ])("puts %s where it belongs", async (typed, expected) => {
    // Gives the new record just the members of the expected one, all empty, since the screen can
    // only fill members that exist. It is a `function` because it needs the schema as `this`.
    vi.spyOn(People.prototype, "newRecord").mockImplementation(function (this: People) {
      this.record = Object.fromEntries(Object.keys(expected).map((member) => [member, ""]));
    });
    const { schema } = await open({}, { lookupModeFromLookup: ref("new"), lookupNewRecordText: ref(typed) });
    // The spy sits on the prototype shared by all tests here, so it is taken off before the check,
    // which might fail.
    vi.restoreAllMocks();
    expect(schema.record).toMatchObject(expected);
  });

  it("shows the one record that was asked for, without the list", async () => {
    // The id is left in the store before mounting, as the screen looks for it when it starts. The
    // single request below is then the one for that record.
    useAppStore().setCrudFormLookup("2");
    const close = vi.fn();
    const { schema, screen, field } = await open({}, { closeLookupDialogFromLookup: close });
    expect([field().element.value, schema.asked.length, screen.find(".tab-find").exists()]).toEqual(["Bia", 1, false]);
    document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", cancelable: true }));
    await flushPromises();
    expect(close).toHaveBeenCalled();
  });
});

it("lists what changed in the open record without a save", async () => {
  const { schema, screen, shell } = await open();
  await shell.openRecord([{ id: "1" }]);
  // The stored row and the open record get the same new name, as when some action other than
  // saving has changed both.
  schema.stored[0]!.nome = "Ana Maria";
  const detail = shell.formDetail as unknown as {
    absorb: (step: () => unknown) => Promise<void>;
    cancel: () => Promise<void>;
  };
  // The change runs inside `absorb`, so leaving the record brings no question about unsaved edits,
  // yet the list must still show the new name.
  await detail.absorb(() => schema.setRecord({ id: "1", nome: "Ana Maria" }));
  await detail.cancel();
  await flushPromises();
  expect(screen.findAll("li").map((row) => row.text())).toEqual(["Ana Maria", "Bia"]);
});

it("starts with the filter that another screen left, once", async () => {
  const store = useAppStore();
  store.setCrudFormFindInitialFilter({ main: "ana", tipo: "X" });
  const { schema } = await open();
  expect(schema.asked).toEqual([expect.objectContaining({ main: "ana", tipo: "X", limit: 150 })]);
  // The filter is taken out of the store once used; left there, it would also narrow the next
  // screen that opens.
  expect(store.crudFormFindInitialFilter).toEqual({});
});

it("sums what somebody is paid over all rows, also over those that nobody has scrolled to", async () => {
  const schema = new People();
  schema.filterModule = "pessoa";
  schema.stored = Array.from({ length: 70 }, (_, index) => ({ id: `${index}`, nome: "Ana" }));
  // Without a limit this gives 50 of the 70 rows. The sum can reach "70" only if the screen asks
  // for at least that many.
  schema.crudList = async ({ limit = 50 } = {}) => schema.stored.slice(0, limit);
  schema.summaryItems = [{ field: "nome", ofAll: true, text: (rows) => `${rows.length}` }];
  const standard = { padraoSistema: true, conditions: [{ fieldName: "nome" }] };
  vi.spyOn(filterService, "getByModule").mockResolvedValue([standard, { ...standard, id: "todos", preset: true }]);
  vi.spyOn(filterService, "fetchFacets").mockResolvedValue({ total: "900", filteredTotal: "70" });
  // Mounted by hand, because `open` builds its own schema and this one must be prepared
  // beforehand.
  const screen = mount(CrudScreen, { props: { schema, screenName: "Pessoas" } });
  // The grid stub declares no `summary` prop, so Vue leaves the value among its attributes.
  const sum = () =>
    (screen.findComponent({ name: "GridStub" }).vm.$attrs.summary as AnyRecord[] | undefined)?.[0]?.nome;
  await vi.waitFor(() => expect(sum()).toBe("70"), { timeout: 5000 });
});

it("hands a click on a cell's own link over with its action and id", async () => {
  const { screen } = await open();
  // The click lands on an icon inside the link, while the action and id stand on the link itself,
  // so the screen has to look upwards from the target.
  const target = document.createElement("i");
  const link = document.createElement("a");
  Object.assign(link.dataset, { action: "open-conta", id: "7" });
  link.append(target);
  screen.findComponent({ name: "CrudList" }).vm.$emit("cellClick", { data: { id: "1" }, event: { target } });
  expect(screen.emitted("cellAction")).toMatchObject([[{ action: "open-conta", id: "7", data: { id: "1" } }]]);
});

it("deletes the marked row with a key pressed in the list, also beside an open record", async () => {
  const { schema, screen, shell } = await open({ viewMode: "side" });
  schema.crudDelete = vi.fn(async () => true);
  vi.mocked($confirm).mockResolvedValue("confirm");
  await shell.openRecord([{ id: "1" }]);
  // Row "2" is marked while record "1" is open, so the two places have different rows to delete.
  screen.findComponent({ name: "GridStub" }).vm.$emit("change", [{ id: "2", nome: "Bia" }]);
  const press = async (place: string) => {
    // The key is sent from the focused element and bubbles up, as a real one does; where the focus
    // lies decides which row is meant.
    screen.find<HTMLElement>(place).element.focus();
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "F8", bubbles: true, cancelable: true }));
    await flushPromises();
  };
  // A disabled button cannot take the focus, so the selector leaves those out.
  await press(".tab-find button:not([disabled])");
  await press(".tab-detail .nome");
  // Pressed in the list, the key deletes the marked "2"; pressed in the form, the open "1".
  expect(vi.mocked(schema.crudDelete).mock.calls).toEqual([["2"], ["1"]]);
});

it("takes a value typed into a cell over into the open record, and hands that of another row to the screen", async () => {
  const { schema, screen, shell } = await open({ viewMode: "side" });
  await shell.openRecord([{ id: "1" }]);
  const type = (id: string) =>
    screen.findComponent({ name: "CrudList" }).vm.$emit("cellChange", { data: { id }, field: "nome", value: "Eva" });
  type("1");
  // The edit counts as an unsaved change of the open record, and the screen hears no event, or the
  // value would be handled twice.
  expect([schema.record.nome, schema.recordChanged(), screen.emitted("cellChange")]).toEqual(["Eva", true, undefined]);
  // Record "2" is not open, so nothing here can hold the edit and it goes out as an event.
  type("2");
  expect(screen.emitted("cellChange")).toMatchObject([[{ data: { id: "2" }, value: "Eva" }]]);
});

it("saves what a window over the record has written into it", async () => {
  const { schema, shell } = await open();
  await shell.openRecord([{ id: "1" }]);
  const { hasUnsavedChanges } = (shell as unknown as { formDetail: { hasUnsavedChanges: () => boolean } }).formDetail;
  // The window lies outside the mounted screen and its schema sends no change event, so the press
  // inside it is the only sign that the record may have changed.
  const window = document.createElement("div");
  window.role = "dialog";
  const button = document.createElement("button");
  window.append(button);
  document.body.append(window);
  // Imitates a real press, pointer down and then click, and waits one timer turn so that a
  // comparison put off until after the click has run.
  const press = async (work: () => void) => {
    button.onclick = work;
    button.dispatchEvent(new Event("pointerdown", { bubbles: true }));
    button.click();
    await new Promise((resolve) => setTimeout(resolve));
    return hasUnsavedChanges();
  };
  // A press that writes nothing must not mark the record as changed.
  expect(await press(() => {})).toBe(false);
  expect(await press(() => (schema.record.nome = "Ana Maria"))).toBe(true);
  window.remove();
});
