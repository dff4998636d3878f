// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { nextTick } from "vue";
import { describe, expect, it, vi } from "vitest";
import DateTimeBox from "./DateTimeBox.vue";
import { helpIconId } from "./FieldLabel.vue";
import NumberBox from "./NumberBox.vue";
import OptionRadioGroup from "./OptionRadioGroup.vue";
import SelectBox from "./SelectBox.vue";
import TagBox from "./TagBox.vue";
import TagList from "./TagList.vue";
import TextBox from "./TextBox.vue";

type Field = ReturnType<typeof mount>;
/**
 * Plays a whole visit to the field: focus, text, blur. Returns the text that stands there
 * afterwards, which may differ from the value handed out.
 */
const enter = async (field: Field, text: string) => {
  const input = field.find("input");
  await input.trigger("focus");
  await input.setValue(text);
  await input.trigger("blur");
  await flushPromises();
  return input.element.value;
};
/**
 * The value handed out last. Undefined means that the field has emitted nothing, while null means
 * that it has emitted an empty value.
 */
const last = (field: Field) => field.emitted<[unknown]>("update:modelValue")?.at(-1)?.[0];
const error = (field: Field) => field.find(".f-field__error").text();

// The mask holds nine signs. Cut to nine, the pasted text would be "CEP: 0131" and lose half of
// its digits, so the mask alone must limit them. The value handed out has no hyphen.
it("a masked text takes the digits of a longer pasted one, which the browser must not cut", async () => {
  const field = mount(TextBox, { props: { mask: "#####-###", maxLength: 9 } });
  expect(field.find("input").attributes("maxlength")).toBeUndefined();
  expect(await enter(field, "CEP: 01310-100 ")).toBe("01310-100");
  expect(last(field)).toBe("01310100");
});

it("a pasted text that is too long stands there whole, with a message", async () => {
  const field = mount(TextBox, { props: { caption: "Nome", maxLength: 5 } });
  expect(field.find("input").attributes("maxlength")).toBe("5");
  // The limit has to be gone before the browser inserts the text, so the attribute is checked
  // right after the paste event. "Açucena" has seven characters, two more than allowed.
  await field.find("input").trigger("paste");
  expect(field.find("input").attributes("maxlength")).toBeUndefined();
  expect(await enter(field, "Açucena")).toBe("Açucena");
  expect(error(field)).toBe("O campo Nome deve ter no máximo 5 caracteres");
});

it("a text loses the blanks around it, which its check would refuse and nobody sees; a password keeps them", async () => {
  const email = { caption: "E-mail", validations: [{ email: true }] };
  const field = mount(TextBox, { props: email });
  expect(await enter(field, " ana@x.example ")).toBe("ana@x.example");
  expect(error(field)).toBe("");
  // Ctrl+S does not leave the field.
  await field.find("input").setValue("bia@x.example ");
  // There was no blur to trim the text, so settle has to do it before the value is saved.
  await field.vm.methods.settle();
  expect(last(field)).toBe("bia@x.example");
  // The type is "text", as when a password is made visible, so only the autocomplete attribute can
  // tell the field that its blanks count.
  const password = mount(TextBox, {
    props: { caption: "Senha" },
    attrs: { type: "text", autocomplete: "new-password" },
  });
  expect(await enter(password, " a b ")).toBe(" a b ");
  expect(await enter(mount(TextBox, { props: { keepsBlanks: true } }), "OS ")).toBe("OS ");
});

// Trimming at every blur would turn "Maria " into "Maria" when the user merely changes windows,
// and the next word would be joined to it.
it("a text that somebody has begun is still the same when he comes back from another window", async () => {
  const field = mount(TextBox, { attachTo: document.body });
  const input = field.find("input");
  input.element.focus();
  await input.setValue("Maria ");
  // The window loses the focus, and its field keeps the cursor.
  await input.trigger("blur");
  expect(last(field)).toBe("Maria ");
  input.element.blur();
  expect(last(field)).toBe("Maria");
  field.unmount();
});

describe("number box", () => {
  it("hands the number over while it is typed, and writes it in full afterwards", async () => {
    const field = mount(NumberBox, { props: { format: "currency" } });
    expect(await enter(field, "1234,5")).toBe("1.234,50");
    expect(last(field)).toBe(1234.5);
    expect(await enter(field, "")).toBe("");
    expect(last(field)).toBeNull();
  });

  // The first press writes "12,". For the second the caret is put back before the comma, at 2, and
  // the text must stay as it is, since a number has one comma at most.
  it("takes the keypad's point as the decimal comma, once", async () => {
    const field = mount(NumberBox, { attachTo: document.body });
    const input = field.find("input");
    await input.setValue("12");
    for (let times = 0; times < 2; times++) {
      input.element.setSelectionRange(2, 2);
      await input.trigger("keydown", { key: ".", code: "NumpadDecimal" });
    }
    expect(input.element.value).toBe("12,");
    field.unmount();
  });

  // Each row gives the number that stands there, the pasted text and the number expected.
  // "12.345,00" and "12.90" both begin with "12.", so a mere comparison of the texts would miss
  // the pasted point and read 1290. Points in "1.234,50" still separate thousands, because a comma
  // follows.
  it.each([
    [1234.56, "1.99", 1.99],
    [12345, "12.90", 12.9],
    [1500, "1.5", 1.5],
    [1234.56, "1.234,50", 1234.5],
  ])("over %d, a pasted %s is %d", async (modelValue, text, amount) => {
    const field = mount(NumberBox, { props: { modelValue, format: "currency" }, attachTo: document.body });
    const input = field.find("input");
    input.element.select();
    // The reader learns from this event that the whole text is selected and will be replaced. It
    // must come before the value changes, for afterwards the old selection is gone.
    await input.trigger("beforeinput", { inputType: "insertFromPaste" });
    await input.setValue(text);
    expect(last(field)).toBe(amount);
    field.unmount();
  });

  // The number is neither cut to 100 nor dropped, so the user sees what was typed next to the
  // message.
  it("keeps a number outside its bounds, and says so", async () => {
    const field = mount(NumberBox, { props: { caption: "Desconto", max: 100 } });
    expect(await enter(field, "120")).toBe("120");
    expect(error(field)).toBe("O campo Desconto deve ser menor ou igual a 100");
  });

  it("hands out a changed number once, when the user is done with it", async () => {
    const field = mount(NumberBox, { props: { modelValue: 0, format: "currency" } });
    await enter(field, "1339,8");
    // A second visit without typing must not report the number again; the expected list therefore
    // holds a single event.
    await field.find("input").trigger("focus");
    await field.find("input").trigger("blur");
    expect(field.emitted("change")).toEqual([[1339.8]]);
  });

  it("follows a number that the owner computes", async () => {
    const field = mount(NumberBox, { props: { modelValue: 1 } });
    await field.find("input").setValue("2");
    await field.setProps({ modelValue: 7 });
    expect(field.find("input").element.value).toBe("7");
  });
});

describe("date box", () => {
  // Each row gives the props, the typed text, the value and the text shown. Without a valueFormat
  // the value is an instant in UTC: midnight appears as 03:00 and 14:30 as 17:30, so these rows
  // expect a local time three hours behind UTC.
  it.each([
    [{ type: "date" as const }, "311224", "2024-12-31T03:00:00.000Z", "31/12/2024"],
    [{ type: "date" as const, valueFormat: "YYYY-MM-DD" }, "31/12/24", "2024-12-31", "31/12/2024"],
    [{}, "31/12/24 14:30", "2024-12-31T17:30:00.000Z", "31/12/2024 14:30"],
  ])("%o takes %o", async (props, text, value, shown) => {
    const field = mount(DateTimeBox, { props });
    expect(await enter(field, text)).toBe(shown);
    expect(last(field)).toBe(value);
  });

  // A day typed without a year normally gets the current one. Late in December, 05/01 has to mean
  // the coming January, but in July 15/01 stays in the same year although it is past. 31/12 typed
  // in early January does not fall back to the year before.
  it.each([
    ["2026-12-28", "05/01", "05/01/2027"],
    ["2026-12-28", "31/12", "31/12/2026"],
    ["2027-01-04", "31/12", "31/12/2027"],
    ["2027-07-31", "15/01", "15/01/2027"],
  ])("on %s takes the due date %o for %s", async (today, text, shown) => {
    // Only Date is faked, so that real timers still let the promises settle. At 15:00 UTC it is
    // the same day in time zones near the one these tests expect.
    vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${today}T15:00:00Z`) });
    expect(await enter(mount(DateTimeBox, { props: { type: "date" }, attrs: { upcoming: "" } }), text)).toBe(shown);
    vi.useRealTimers();
  });

  // Here the year follows from min and not from today: 10/01 would lie before 2026-12-20 and so
  // moves to 2027, while the other two days already lie after their beginning.
  it.each([
    ["2026-12-20", "10/01", "10/01/2027"],
    ["2025-03-01", "30/04", "30/04/2025"],
    ["2026-12-01", "31/12", "31/12/2026"],
  ])("a period that begins on %s ends on %o after it", async (min, text, shown) => {
    expect(await enter(mount(DateTimeBox, { props: { type: "date", min } }), text)).toBe(shown);
  });

  // February has no 31st day. The old date must not survive as the value behind a wrong text, so
  // null is handed out; a valid date then clears the message.
  it("keeps a text that is no date, and hands over none", async () => {
    const field = mount(DateTimeBox, { props: { type: "date", modelValue: "2024-12-31" } });
    expect(await enter(field, "31/02/2024")).toBe("31/02/2024");
    expect([last(field), error(field)]).toEqual([null, "Data inválida"]);
    expect(await enter(field, "1/3/2024")).toBe("01/03/2024");
    expect(error(field)).toBe("");
  });
});

describe("select box", () => {
  const options = [
    { value: 1, text: "Cartão de crédito" },
    { value: 2, text: "Cartão de débito" },
    { value: 3, text: "Pix" },
  ];

  // "deb" finds "débito" in the middle of the text and without its accent. Empty text clears the
  // choice and hands out null.
  it.each([
    ["deb", "Cartão de débito", 2],
    ["pix", "Pix", 3],
    ["", "", null],
  ])("takes %o when the user goes on", async (text, shown, value) => {
    const field = mount(SelectBox, { props: { options, modelValue: 1 } });
    expect(await enter(field, text)).toBe(shown);
    expect(last(field)).toBe(value);
  });

  // Of 300 entries the first 200 are drawn, plus the chosen one. "Item 250" is therefore there to
  // be marked only while it is the value.
  it("chooses by key only what it draws, and draws the chosen entry of a long list", async () => {
    const long = Array.from({ length: 300 }, (_, index) => `Item ${index}`);
    const field = mount(SelectBox, { props: { options: long, modelValue: "Item 250" }, attachTo: document.body });
    const input = field.find("input");
    await input.trigger("keydown", { key: "ArrowDown" });
    expect(document.querySelector("[role=option].is-marked")!.textContent).toBe("Item 250");
    await field.setProps({ modelValue: null });
    // Thirty steps of eight would lead to 240. The mark stops at the last drawn entry, index 199.
    for (let times = 0; times < 30; times++) await input.trigger("keydown", { key: "PageDown" });
    await input.trigger("keydown", { key: "Enter" });
    expect(last(field)).toBe("Item 199");
    field.unmount();
  });

  it("keeps a text that the list lacks: as an error, or as the value where that is allowed", async () => {
    const closed = mount(SelectBox, { props: { options, modelValue: 1 } });
    expect(await enter(closed, "cheque")).toBe("cheque");
    // Undefined shows that the closed list emitted nothing, so the owner still has 1 while the
    // wrong text stands in the field.
    expect([last(closed), error(closed)]).toEqual([undefined, "Escolha um item da lista"]);
    const free = mount(SelectBox, { props: { options, allowEdit: true } });
    await free.find("input").setValue("vale");
    // Validation before the blur must already treat the typed text as the value, or saving by key
    // would report an item that the list lacks.
    expect(free.vm.methods.validate(), "saved with a key, the cursor still in the field").toEqual([]);
    expect(await enter(free, "cheque")).toBe("cheque");
    expect([last(free), error(free), free.emitted("change")]).toEqual(["cheque", "", [["cheque"]]]);
  });

  it("is driven by the keys, and Enter belongs to the open list", async () => {
    const field = mount(SelectBox, { props: { options } });
    const input = field.find("input");
    // Sends the event by hand to learn whether the field used it up: true means that Enter was
    // kept from its usual effect, such as submitting a form.
    const enterKey = () => {
      const event = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
      input.element.dispatchEvent(event);
      return event.defaultPrevented;
    };
    expect(enterKey()).toBe(false);
    // The first press only opens the list; the next two mark entries 0 and 1.
    await input.trigger("keydown", { key: "ArrowDown" });
    await input.trigger("keydown", { key: "ArrowDown" });
    await input.trigger("keydown", { key: "ArrowDown" });
    expect(input.attributes("aria-activedescendant")).toBe(field.findAll("[role=option]")[1]!.attributes("id"));
    expect(enterKey()).toBe(true);
    // The event was not sent through trigger, which would have waited, so the attributes change
    // only after this tick.
    await nextTick();
    expect([last(field), input.attributes("aria-expanded")]).toEqual([2, "false"]);
    expect(field.emitted("selectionChanged")).toEqual([[{ selectedItem: options[1] }]]);
  });
});

// No owner passes the emitted list back as a prop, so Backspace works on the list that the field
// itself holds. Leaving the field is enough to take "Atacado" for "ata".
it("tag box adds what is typed and takes the last away with Backspace", async () => {
  const field = mount(TagBox, { props: { options: ["VIP", "Atacado"], modelValue: ["VIP"] } });
  await enter(field, "ata");
  expect(last(field)).toEqual(["VIP", "Atacado"]);
  await field.find("input").trigger("keydown", { key: "Backspace" });
  expect(last(field)).toEqual(["VIP"]);
});

// Each row gives the typed text, the entries offered and the one Enter takes, the first. "VAREJO"
// begins with the typed text and comes before the new "VAR", whereas "CLIENTE NOVO" only contains
// it and comes after "NOVO". A text equal to an option is not offered twice.
it.each([
  ["var", ["VAREJO", "VAR"], "VAREJO"],
  ["novo", ["NOVO", "CLIENTE NOVO"], "NOVO"],
  ["varejo", ["VAREJO"], "VAREJO"],
])("tag box with free texts offers %s as a new one too", async (typed, offered, taken) => {
  const props = {
    options: ["CLIENTE NOVO", "VAREJO"],
    allowEdit: true,
    // Runs before the comparison with the options, so "varejo" counts as the existing "VAREJO".
    normalize: (text: string) => text.toUpperCase(),
  };
  const field = mount(TagBox, { props });
  await field.find("input").setValue(typed);
  expect(field.findAll("[role=option]").map((option) => option.text())).toEqual(offered);
  await field.find("input").trigger("keydown", { key: "Enter" });
  expect(last(field)).toEqual([taken]);
});

// The caption wins over the text here, while toOptions would take the text first. With no text at
// all, the value is shown.
it("shows an option by its caption, text, label or value", () => {
  const options = [{ value: 3 }, { value: 4, label: "L" }, { value: 5, text: "T", caption: "C" }];
  expect(
    mount(OptionRadioGroup, { props: { options } })
      .findAll("label")
      .map((label) => label.text()),
  ).toEqual(["3", "L", "C"]);
});

it("shows a tag by its name", () => {
  expect(
    mount(TagList, { props: { items: [{ name: "A" }, 7] } })
      .findAll(".f-tag")
      .map((tag) => tag.text()),
  ).toEqual(["A", "7"]);
});

// Each run of other signs becomes one underscore, with none left at the end: " (" gives one and
// "$)" gives nothing. Without a name the id has nine arbitrary letters or digits.
it("makes the help icon's id from the editor's", () => {
  expect(helpIconId("Valor Total (R$)")).toBe("help-valor_total_r");
  expect(helpIconId()).toMatch(/^help-[a-z\d]{9}$/);
});
