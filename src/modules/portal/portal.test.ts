// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { cardBanner, currentCard } from "./cardBanner";
import { afterSaving, bodyOf, faultOf, formOf, newCrewRow, sentOf } from "./dailyReport";
import { pendingAndLatest } from "./portalPagedList";
import { usePortalSectionsStore } from "./portalSections";
import { capturePortalVendedor, getPortalVendedor } from "./portalVendedor";
import PortalFleet from "./pages/PortalFleet.vue";
import { PortalService } from "./PortalService";
import { normalizeContrato, normalizePedido } from "./records";
import { appointmentFields } from "./shared/fields";
import { limitsText } from "./shared/fleetLimits";
import PortalCard from "./shared/kit/PortalCard.vue";
import PortalEmpty from "./shared/kit/PortalEmpty.vue";
import PortalField from "./shared/kit/PortalField.vue";
import PortalMessageDialog from "./shared/kit/PortalMessageDialog.vue";
import PortalPill from "./shared/kit/PortalPill.vue";
import PortalSpinner from "./shared/kit/PortalSpinner.vue";
import PortalTabs from "./shared/kit/PortalTabs.vue";
import PortalTermos from "./shared/kit/PortalTermos.vue";
import { endPortalSession, rememberPortalOrg, startPortalSession } from "./shared/session";
import { usePortalMessageStore } from "./shared/portalMessage";
import { usePortalWork } from "./shared/portalWork";

// The stores are used outside a component here and need an active Pinia. A new one for each test
// keeps state from passing through the stores, though not through browser storage.
beforeEach(() => setActivePinia(createPinia()));

/**
 * A time without a zone is read as local time. Noon leaves room on both sides, so that a small
 * shift does not move the calendar day, as it would at midnight.
 */
const date = (day: string) => new Date(`${day}T12:00:00`);
/**
 * A paid card without debt that ends 20 days after `now`. The cases below change just the fields
 * they are about.
 */
const card = {
  situacao: "FECHADO",
  divida: 0,
  validade: date("2027-06-30"),
  prazoPagamento: null,
  renovacaoId: "",
  podeRenovar: false,
  renovacaoDisponivelEm: null,
};
/**
 * Today is handed to the functions as text, so the counted days do not depend on the clock of the
 * machine.
 */
const now = "2027-06-10";

it("keeps the seller of a link through the sign-in, and forgets him with his company", () => {
  // Another company is remembered first on purpose. The link carries an `identification`, so the
  // seller is stored with an empty company instead of being tied to `elsewhere`.
  rememberPortalOrg("elsewhere");
  capturePortalVendedor({ query: { vendedor: "beto" }, params: { identification: "loja" } });
  // The first company told after the link becomes the seller's own, so `beto` now belongs to
  // `loja` and outlives the end of the session.
  rememberPortalOrg("loja");
  startPortalSession("token", { orgId: "loja" }, "loja");
  endPortalSession();
  expect(getPortalVendedor()).toBe("beto");
  // The stored company is `loja`, which differs from `elsewhere`, so the listener in
  // `portalVendedor.ts` removes both entries.
  rememberPortalOrg("elsewhere");
  expect(getPortalVendedor()).toBe("");
});

describe("the card's banner", () => {
  // Several cases fit more than one banner and so fix the precedence: a cancelled card with a debt
  // of 180 stays cancelled, and an unpaid one that has expired still asks for payment. Days count
  // from `now`: 7 June lies 3 days back and 30 June 20 days ahead. Those 20 days give a warning
  // only when `podeRenovar` is set.
  it.each([
    ["cancelled", { situacao: "CANCELADO", divida: 180 }, "danger", "Cancelado"],
    [
      "unpaid, even when it has expired",
      { situacao: "PENDENTE", divida: 180, validade: date("2027-01-01") },
      "pending",
      "Aguardando pagamento",
    ],
    ["renewed already", { renovacaoId: "x", validade: date("2027-01-01") }, "pending", "Renovação já gerada"],
    ["expired", { validade: date("2027-06-07") }, "danger", "Validade vencida (há 3 dias)"],
    ["close to its end", { podeRenovar: true }, "warning", "Vence em 20 dias"],
    ["close to its end, with the renewal not open yet", {}, "ok", "Válido até 30/06/2027"],
    ["without an end", { validade: null }, "ok", "Carteirinha em dia"],
  ])("%s", (_name, changes, kind, title) =>
    expect(cardBanner({ ...card, ...changes }, "Carteirinha", now)).toMatchObject({ kind, title }),
  );

  it("names the dates that matter", () => {
    expect(
      cardBanner({ ...card, situacao: "PENDENTE", divida: 1, prazoPagamento: date("2027-06-15") }, "", now).text,
    ).toBe("Realize o pagamento até 15/06/2027 para liberar o uso.");
    // The end is more than six months away and `podeRenovar` is false, so the text speaks of the
    // day on which the renewal opens.
    expect(
      cardBanner({ ...card, validade: date("2027-12-31"), renovacaoDisponivelEm: date("2027-12-01") }, "", now).text,
    ).toBe("A renovação fica disponível a partir de 01/12/2027.");
  });

  it("is that of the card which is good the longest", () => {
    const renewal = { ...card, id: "new", situacao: "PENDENTE", divida: 180, validade: date("2028-06-30") };
    // The renewal runs a year longer but is unpaid, so the paid card stays the current one, even
    // though it comes second in the list.
    expect(currentCard([renewal, card], now)).toBe(card);
    // Once the renewal is paid, its later end decides. The spread makes a new object, hence the
    // comparison by `id` and not by identity.
    expect(currentCard([{ ...renewal, situacao: "FECHADO", divida: 0 }, card], now)).toMatchObject({ id: "new" });
  });
});

describe("a daily report", () => {
  const row = { ...newCrewRow("2027-03-05"), nome: "Lia" };
  // An empty text means that the form has no fault. A name of blanks counts as none, and leaving
  // at the very minute of arrival is refused, since the end has to be later than the start.
  it.each([
    [{ dataExecucao: "" }, "Informe a data do serviço."],
    [{ equipe: [{ ...row, nome: " " }] }, "Informe o nome de cada colaborador."],
    [{ equipe: [{ ...row, saida: "" }] }, "Informe a entrada e a saída de Lia."],
    [{ equipe: [{ ...row, saida: row.entrada }] }, "A saída de Lia precisa ser depois da entrada."],
    [{ equipe: [row] }, ""],
  ])("%j", (changes, fault) =>
    expect(faultOf({ ...formOf({ dataExecucao: "2027-03-05T15:00:00Z" }), ...changes })).toBe(fault),
  );

  it("goes out with its day at noon and durations in minutes, and comes back as it was typed", () => {
    // The breaks are typed without a leading zero and come back padded: `1:00` goes out as 60
    // minutes and returns as `01:00`. The untouched `horas100` goes out as 0 and returns as empty
    // text, not as `00:00`.
    const body = bodyOf({
      ...formOf({ dataExecucao: "2027-03-05T15:00:00Z" }),
      equipe: [{ ...row, intervalo: "1:00", horas50: "0:30" }],
    });
    // The hour of the stored date, 15:00 UTC, is not kept; the body carries local noon of the
    // chosen day.
    expect(body.dataExecucao).toBe(date("2027-03-05").toISOString());
    expect(body.equipe![0]).toMatchObject({
      nome: "Lia",
      intervaloMinutos: 60,
      horas50Minutos: 30,
      horas100Minutos: 0,
    });
    expect(formOf({ ...body, id: "r" }).equipe[0]).toMatchObject({
      entrada: "2027-03-05T08:00",
      intervalo: "01:00",
      horas50: "00:30",
      horas100: "",
    });
  });

  it("keeps what was typed while it was being saved", () => {
    // Both crew rows have the same content, so a name cannot tell which stored row belongs to
    // which typed one.
    const form = {
      ...formOf({ dataExecucao: "2027-03-05T15:00:00Z", servicoRealizado: "Muro" }),
      equipe: [row, { ...row, nome: "Lia" }],
    };
    // Taken before the edits below: `afterSaving` needs what was sent to tell it from what was
    // typed since.
    const sent = sentOf(form);
    // Plays the gateway's answer: the same report, with the ids `r0` and `r1` given to the rows in
    // their order.
    const stored = formOf({
      ...bodyOf(form),
      equipe: bodyOf(form).equipe!.map((member, index) => ({ ...member, id: `r${index}` })),
    });
    form.servicoRealizado = "Muro e portão";
    // This row is a copy, so the change does not reach `row`, from which the expectation reads the
    // first member.
    form.equipe[1]!.funcao = "Pedreira";
    form.equipe.push(newCrewRow());
    // The merge keeps the later text and function, takes over the two new ids, and leaves the row
    // added meanwhile without an id, since it was not part of what was sent.
    const after = afterSaving(form, sent, stored);
    expect([after.servicoRealizado, after.equipe.map(({ id, nome, funcao }) => [id, nome, funcao])]).toEqual([
      "Muro e portão",
      [
        ["r0", row.nome, row.funcao],
        ["r1", "Lia", "Pedreira"],
        ["", "", ""],
      ],
    ]);
  });
});

describe("what the gateway sends", () => {
  // A `valor` of 0 is a real amount and stays, while an absent one is filled from `valorTotal`.
  // For the seller an empty text already counts as absent. A key of one digit yields no `nfe`, and
  // a checkout address with a `javascript:` scheme becomes empty.
  it.each([
    [
      { valor: 0, valorTotal: 150 },
      { valor: 0, valorTotal: 150 },
    ],
    [{ valorTotal: 150 }, { valor: 150, valorTotal: 150 }],
    [
      { vendedor: "", vendedorNome: "Ana" },
      { vendedor: "Ana", vendedorNome: "Ana" },
    ],
    [{ nfeChaveAcesso: "1" }, { nfe: null }],
    [{ checkout_url: "javascript:alert(1)" }, { checkoutUrl: "" }],
  ])("an order %j", (record, expected) => expect(normalizePedido(record)).toMatchObject(expected));
  // The text `"true"` is not taken for the boolean, and a status that was not sent gets the
  // unspecified name instead of staying undefined.
  it("a contract", () =>
    expect(normalizeContrato({ carteirinha: "true" })).toMatchObject({
      carteirinha: false,
      fotoStatus: "FILE_APPROVAL_STATUS_UNSPECIFIED",
    }));
});

it("requests carry what the gateway reads, and no more", async () => {
  const sent: unknown[] = [];
  // Nothing goes over the network: each call is noted as address and body, and the empty answer is
  // enough for the service methods to finish.
  vi.spyOn(httpClient, "request").mockImplementation(async ({ url, data }) => {
    sent.push([url, data]);
    return { data: {}, headers: {} } as never;
  });
  // A limit that is no number goes out as 0, and so does one that was not given; a driver without
  // a CPF gets an empty one.
  await PortalService.updateVehicle("v", { limiteLitrosDia: "abc", motoristas: [{ nome: "Davi" }] });
  await PortalService.listFuelings();
  await PortalService.createPublicContract(
    "o",
    { serviceId: "s" },
    { name: "Rita", cpfCnpj: "529.982.247-25", email: "r@x", phone: "", captchaToken: "" },
  );
  // The outer array has to match in length and order, so exactly these three requests may have
  // been sent. The punctuation of the CPF is gone: `529.982.247-25` became `52998224725`.
  expect(sent).toMatchObject([
    [
      "/portal/vehicles/v",
      { id: "v", limiteLitrosDia: 0, limiteLitrosMes: 0, motoristas: [{ nome: "Davi", cpf: "" }] },
    ],
    ["/portal/fuelings/list", { veiculoId: "" }],
    [
      "/portal/public/contracts",
      { org_id: "o", contract: { service_id: "s" }, customer: { cpf_cnpj: "52998224725" }, captcha_token: "" },
    ],
  ]);
});

it.each([
  [{}, "Sem limite"],
  [{ limiteLitrosAbastecimento: 50, limiteLitrosMes: 600 }, "50 L por abastecimento · 600 L por mês"],
])("limits %j", (limits, text) => expect(limitsText(limits)).toBe(text));

// Row 2 is pending, though written in lower case and without a date; its invalid date counts as
// time 0. Row 3 is the newest, so row 1 is the one that drops out.
it("of a whole list what is pending stays, and the newest one", () => {
  const rows = [
    { id: 1, situacao: "FECHADO", at: "2027-01-01" },
    { id: 2, situacao: "pendente", at: "" },
    { id: 3, situacao: "FECHADO", at: "2027-02-01" },
  ];
  expect(pendingAndLatest(rows, ({ at }) => new Date(at)).map(({ id }) => id)).toEqual([2, 3]);
  // An empty list has no newest row and must give an empty list instead of failing.
  expect(pendingAndLatest([] as typeof rows, ({ at }) => new Date(at))).toEqual([]);
});

it("areas that come after their customer has left are not the next one's", async () => {
  const [late, own] = [Promise.withResolvers<object>(), { fleet: true }];
  // The first request hangs until the test resolves `late`; the second one is answered at once
  // with `own`.
  vi.spyOn(PortalService, "getMySections").mockReturnValueOnce(late.promise).mockResolvedValueOnce(own);
  const sections = usePortalSectionsStore();
  const first = sections.ensureLoaded();
  // The reset moves `turn` on and clears `loading`. Without the latter, the next `ensureLoaded`
  // would return early because the first request is still running.
  sections.reset();
  await sections.ensureLoaded();
  // The former customer's answer arrives last. Its `turn` is outdated, so it may touch neither the
  // state nor the copy in `localStorage`, both of which are checked.
  late.resolve({ finance: true });
  await first;
  expect([sections.sections, localStorage.getItem("portal_sections")]).toEqual([own, JSON.stringify(own)]);
});

it("a new question answers the one before with no", async () => {
  const store = usePortalMessageStore();
  const first = store.confirm({ title: "A", message: "" });
  const second = store.confirm({ title: "B", message: "" });
  // The answer goes to the question that is open, the second one; the first was already settled
  // with false when the second came.
  store.answer(true);
  expect(await Promise.all([first, second])).toEqual([false, true]);
});

it("a message takes no key from the field in which somebody is writing, and stays until it is closed", async () => {
  const store = usePortalMessageStore();
  const field = document.createElement("textarea");
  document.body.append(field);
  const dialog = mount(PortalMessageDialog, { attachTo: document.body });
  // Puts the focus in the text field, asks, and reports three things: whether the dialog opened as
  // a modal window, which element carries `autofocus`, and whether the field still has the focus.
  const openedWith = async (ask: () => unknown) => {
    const showModal = vi.spyOn(HTMLDialogElement.prototype, "showModal");
    field.focus();
    // The promise is not awaited, because a question settles only when it is answered and the test
    // would hang here.
    void ask();
    await flushPromises();
    const { isWindow, chosen } = { isWindow: showModal.mock.calls.length > 0, chosen: dialog.find("[autofocus]") };
    return [isWindow, chosen.exists() && chosen.element.tagName, document.activeElement === field];
  };
  // A plain message opens without `showModal` and marks nothing for the focus, so typing goes on
  // in the field.
  expect(await openedWith(() => store.show({ title: "Foto grande demais", message: "" }))).toEqual([
    false,
    false,
    true,
  ]);
  expect([store.open, dialog.text()]).toEqual([true, "Foto grande demaisOK"]);
  // A question does open as a modal window, with the heading and not a button marked for the
  // focus. The third value, about the field, is left out of the comparison.
  expect((await openedWith(() => store.confirm({ title: "Finalizar?", message: "" }))).slice(0, 2)).toEqual([
    true,
    "H2",
  ]);
  // Dialog and field hang in the document that the later tests share, so both are taken out again.
  dialog.unmount();
  field.remove();
});

// The number 2 is not the text `"2"`, so neither tab is selected. A count of 0 is shown, whereas a
// tab without a count shows its label alone.
it("tabs tell numbers from texts and show a count of 0; locked terms stay as they are", () => {
  const tabs = mount(PortalTabs, {
    props: {
      items: [
        { value: 2, label: "A", count: 0 },
        { value: 3, label: "B" },
      ],
      modelValue: "2",
    },
  });
  expect(tabs.findAll("button").map((tab) => [tab.text(), tab.attributes("aria-selected")])).toEqual([
    ["A · 0", "false"],
    ["B", "false"],
  ]);
  // The terms are put in as text: the tags appear as typed and do not become elements.
  const terms = mount(PortalTermos, { props: { texto: "<b>1</b>", disabled: true } });
  expect(terms.find("p").text()).toBe("<b>1</b>");
  expect(terms.find("input").attributes("disabled")).toBeDefined();
});

it("parts of the kit show no more than they were given", async () => {
  const plain = mount(PortalCard, { slots: { default: "x" } });
  await plain.trigger("click");
  // Without `clickable` the card is a plain `DIV` that reports no click, and without a title it
  // has no head at all.
  expect([plain.element.tagName, plain.find(".portal-card__head").exists(), plain.emitted("click")]).toEqual([
    "DIV",
    false,
    undefined,
  ]);
  const button = mount(PortalCard, { props: { clickable: true, title: "Total" } });
  await button.trigger("click");
  expect([button.attributes("type"), button.text(), button.emitted("click")?.length]).toEqual(["button", "Total", 1]);
  const empty = mount(PortalEmpty, { props: { title: "Nada" } });
  expect([empty.text(), empty.find("p").exists()]).toEqual(["Nada", false]);
  // Content in the slot wins over the `label`.
  expect(mount(PortalPill, { props: { label: "A" }, slots: { default: "B" } }).text()).toBe("B");
  expect(mount(PortalSpinner).attributes()).toMatchObject({ role: "status", "aria-label": "Carregando" });
  expect(
    mount(PortalSpinner, { props: { label: "Somando" } })
      .find("[role=status]")
      .exists(),
  ).toBe(false);
});

it("a failure is told by the portal's own message; a second click tells nothing", async () => {
  const message = usePortalMessageStore();
  const work = usePortalWork("Não foi possível marcar");
  // Filled while `run` starts its task, because a promise calls its executor at once; hence the
  // `!` on the declaration.
  let fail!: (failure: Error) => void;
  const first = work.run(() => new Promise((_resolve, reject) => (fail = reject)));
  // The first task is still running, so the second is turned away with false and without a
  // message.
  expect([await work.run(() => undefined), message.open]).toEqual([false, false]);
  fail(new Error("O horário foi ocupado."));
  // `run` swallows the failure and resolves to false; callers learn of it by the value, not by an
  // exception.
  expect(await first).toBe(false);
  expect(message).toMatchObject({
    title: "Não foi possível marcar",
    message: "O horário foi ocupado.",
    type: "danger",
  });
});

it("a field takes caption and length from its table, and what the form says comes first", () => {
  // Mounts the same field with whatever attributes the form gives, and reads back its caption and
  // maximum length.
  const field = (own: Record<string, string>) => {
    const wrapper = mount(PortalField, { props: { of: appointmentFields, name: "notes" }, attrs: own });
    return [wrapper.get("label").text(), wrapper.get("input").attributes("maxlength")];
  };
  expect([field({}), field({ label: "Recado", maxlength: "80" })]).toEqual([
    ["Observação", "1000"],
    ["Recado", "80"],
  ]);
});

it("the drivers of a vehicle are those of now, however long the page was open", async () => {
  const vehicles = (nome: string) => [{ id: "v", placa: "ABC1D23", motoristas: [{ nome, cpf: "" }] }];
  const list = vi.spyOn(PortalService, "listVehicles").mockResolvedValueOnce(vehicles("João"));
  vi.spyOn(PortalService, "listFuelings").mockResolvedValue({ items: [], totalLitros: 0, totalValor: 0 });
  const page = mount(PortalFleet, { attachTo: document.body });
  await flushPromises();
  // Queued after the page has loaded with `João`. `Ana` can therefore appear only if opening the
  // dialog asks for the vehicles again.
  list.mockResolvedValueOnce(vehicles("Ana"));
  await page
    .findAll("button")
    .find((one) => one.text().includes("Limites e motoristas"))!
    .trigger("click");
  await flushPromises();
  // The inputs are looked up in the whole document, so they are found even where a dialog is
  // rendered outside the page's own element.
  const typed = [...document.querySelectorAll("input")].map(({ value }) => value);
  expect([typed.includes("Ana"), typed.includes("João")]).toEqual([true, false]);
  page.unmount();
  // Gives `PortalService` its real methods back, which the spies would otherwise go on replacing.
  vi.restoreAllMocks();
});
