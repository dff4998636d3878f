/*
 * Drives raffles, ad figures and marketing journeys through the API paths of one test company,
 * then checks the answers and the stored records. The tests share one store and run in order, so
 * what one leaves behind is there for the next: the ad test removes its campaigns and its account
 * before the return on ads is summed up. Time is handled by giving dates in the past or future, by
 * passing a day to the function under test, or by faking the clock. Webhooks go to a function that
 * the test hands over, so no network is needed.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  AdsCampaignSchema,
  type GetDashboardResponseJson,
  type GetROIResponseJson,
} from "#schema/marketing/ads/ads_pb.js";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import {
  AutomationSchema,
  type AutomationJson,
  type GenerateCampaignsResponseJson,
} from "#schema/marketing_automation/marketing_automation_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { ImprimirSorteioResponseJson, ListCuponsResponseJson, SorteioJson } from "#schema/sorteio/sorteio_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { askAdNetworks, boost } from "./adNetworks.ts";
import { callDue } from "./automation.rules.ts";
import { startDue } from "./dispatch.ts";

/**
 * Both are set once before the first test and shared by the rest, so records pile up from test to
 * test.
 */
let shop: TestCompanies;
let ana: Context;

// The product's price is the exact amount that the raffle test pays, so changing 247.88 here
// changes the number of coupons there.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana.records(ConfigSchema).create({ nome: "Loja", vendas: {} }, "loja");
  ana.records(ProdutoSchema).create({ nome: "Cesta", un: "UN", valorUnitario: 247.88, situacao: "ATIVO" }, "cesta");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
});
afterAll(() => shop.close());

/**
 * Sends a request as the shop's admin; the type parameter only labels the answer and checks
 * nothing at run time.
 */
const call = <Answer>(verb: string, path: string, body: object = {}) => shop.call<Answer>(ana, verb, path, body);

// In cents, 24788 / 5000 is 4.96, rounded down to four coupons; the remaining 47.88 earns nothing.
it("a sale of 247.88 earns four coupons of 50.00 once, and loses them when it is undone", async () => {
  // An amount of zero would mean endless coupons per sale, so the create call has to refuse it
  // with the smallest amount allowed.
  expect(await outcome(call("POST", "/sorteios/create", { sorteio: { nome: "Sem fim", aCada: 0 } }))).toMatch(
    "no mínimo 0,01",
  );
  // Without a first or last day this raffle runs on any date, so the sale below takes part in it.
  const { sorteio } = await call<{ sorteio: SorteioJson }>("POST", "/sorteios/create", {
    sorteio: { nome: "Natal", aCada: 50, cupomImpressao: "Dia 6 de janeiro" },
  });
  // This one ended in 2020. If its end were ignored, one coupon per 1.00 would add dozens to the
  // four expected below.
  await call("POST", "/sorteios/create", { sorteio: { nome: "Já acabou", aCada: 1, fim: "2020-01-01" } });
  const { pedido } = await call<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", produtos: [{ id: "l1", produtoId: "cesta", quantidade: 1 }] },
  });
  // Both payments carry the id p1, so the second call stands for a request that was sent twice.
  const pay = () =>
    call("POST", `/pedidos/${pedido.id}/payments`, {
      payments: [{ id: "p1", formaPagamentoId: "cash", valorPago: 247.88 }],
    });
  await pay();
  // Whether the repeat is refused or accepted does not matter here, so its error is swallowed;
  // what counts is that the sale still has four coupons afterwards.
  await pay().catch(() => undefined);
  // Saving a note on a closed sale is neither closing nor reopening it, so the coupons must be
  // neither drawn again nor lost.
  await call("PUT", `/pedidos/${pedido.id}`, { pedido: { obs: "Embalar" }, updateMask: { paths: ["obs"] } });
  const closed = ana.records(PedidoSchema).get(pedido.id!);
  // The sale lists one entry per coupon, so the same raffle id is expected four times.
  expect([closed.situacao, closed.cuponsSorteios?.map(({ id }) => id)]).toEqual(["FECHADO", Array(4).fill(sorteio.id)]);
  const cuponsIds = closed.cuponsSorteios!.map(({ cupomId }) => cupomId);
  // The copy sends the coupons of the first sale along. They belong to that sale, so the new one
  // must drop them; otherwise one purchase would hold the same coupons twice.
  const copy = await call<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", produtos: closed.produtos, cuponsSorteios: closed.cuponsSorteios },
  });
  expect(copy.pedido.cuponsSorteios ?? []).toEqual([]);
  // No coupon has the id "outro", so it is left out of the print without making the whole request
  // fail.
  const { response } = await call<ImprimirSorteioResponseJson>("POST", "/sorteios/imprimir", {
    id: sorteio.id,
    cuponsIds: [...cuponsIds, "outro"],
  });
  // The data arrives as JSON text holding the layout and the coupons. Numbers start at 1 in a new
  // raffle and are padded to six digits.
  const { template, cupons } = JSON.parse(response!.data!) as { template: object; cupons: { numero: string }[] };
  expect([Boolean(template), cupons.map(({ numero }) => numero)]).toEqual([
    true,
    ["000001", "000002", "000003", "000004"],
  ]);
  // The id is read from the stored sale, so the test does not rely on p1 having been kept.
  const paymentId = closed.pagamentos![0]!.id;
  // Cancelling the payment takes the sale out of its closed state, and that is what withdraws the
  // coupons.
  await call("POST", `/pedidos/${pedido.id}/payments/${paymentId}/cancel`, { reason: "Engano" });
  expect(ana.records(PedidoSchema).get(pedido.id!).cuponsSorteios ?? []).toEqual([]);
  // Withdrawn coupons stay stored with the time of their withdrawal, so they count in both
  // figures. A total of 4 also shows that the repeated payment drew no extra numbers.
  expect(await call<ListCuponsResponseJson>("POST", `/sorteios/${sorteio.id}/cupons`)).toMatchObject({
    total: 4,
    anulados: 4,
  });
});

it("brings the campaigns of a connected ad account in, with new figures each day, and what is spent on posts", async () => {
  // Gives the calendar day that lies the given number of days from now; negative shifts go back.
  const day = (shift: number) => dayOf(new Date(Date.now() + shift * 86_400_000));
  // The period covers four days, from three days ago up to and including today.
  const board = async () =>
    call<GetDashboardResponseJson>("POST", "/marketing/ads/dashboard", { dateFrom: day(-3), dateTo: day(0) });
  expect((await board()).accounts ?? []).toEqual([]);
  const account = { name: "Serra Azul", service: "metaads", status: "INTEGRATION_STATUS_CONNECTED" } as const;
  const { id } = ana.records(IntegrationSchema).create(account);
  // The first look at the board after connecting already has to show campaigns. The two empty
  // objects match any content but fix the count at two.
  const first = await board();
  expect(first).toMatchObject({ accounts: [{ id, name: "Serra Azul" }], campaigns: [{}, {}] });
  const tomorrow = new Date(Date.now() + 86_400_000);
  // Asked twice for the same day on purpose: the second round must not add that day again.
  askAdNetworks(ana, tomorrow);
  askAdNetworks(ana, tomorrow);
  const [campaign] = ana.records(AdsCampaignSchema).list();
  const days = campaign!.days!.map(({ date }) => date);
  // Tomorrow comes first in the list, and 31 different dates among 31 entries prove that none was
  // stored twice.
  expect([days[0], new Set(days).size, days.length]).toEqual([day(1), 31, 31]);
  // The first boost starts without an earlier one. Handing its result back must add to the same
  // ads campaign, so the id stays and the paid sum reaches 100.
  const once = boost(ana)!;
  expect(boost(ana, once)).toMatchObject({ paidSpend: 100, adsCampaignId: once.adsCampaignId });
  // The spend on posts has to show up on the board under that campaign with the same sum.
  expect((await board()).campaigns!.find((one) => one.id === once.adsCampaignId)!.figures!.spend).toBe(100);
  // Clears the campaigns and the account, since the next test sums up whatever ads are stored.
  for (const ad of ana.records(AdsCampaignSchema).list()) ana.records(AdsCampaignSchema).remove(ad.id!);
  ana.records(IntegrationSchema).remove(id!);
});

// The return is revenue less spend, divided by spend: (4800 - 1200) / 1200 = 3, which is 300 %.
it("ads for 1,200.00 that bring orders of 4,800.00 return 300 %", async () => {
  const date = today();
  const ads = ana.records(AdsCampaignSchema);
  // Of this campaign 700 counts; the 99 of 2020 lies outside the period. With the 500 of the next
  // one the account has spent 1200.
  ads.create({
    name: "Cestas",
    platform: "ADS_PLATFORM_META",
    accountId: "m",
    utmSource: "facebook",
    days: [
      { date, spend: 700 },
      { date: "2020-01-01", spend: 99 },
    ],
  });
  ads.create({
    name: "Marca",
    platform: "ADS_PLATFORM_META",
    accountId: "m",
    utmSource: "facebook",
    days: [{ date, spend: 500 }],
  });
  ads.create({
    name: "Busca",
    platform: "ADS_PLATFORM_GOOGLE",
    accountId: "g",
    utmSource: "google",
    days: [{ date, spend: 100 }],
  });
  // Stores a sale that is already closed and paid, without going through the payment calls. The
  // tracking fields are what ties it to an ad.
  const sell = (valorTotal: number, utmSource: string, utmCampaign = "") =>
    ana.records(PedidoSchema).create({
      tipo: "ped",
      situacao: "FECHADO",
      valorTotal,
      dataHoraFechamento: new Date().toISOString(),
      tracking: { utmSource, utmCampaign },
      pagamentos: [{ id: "1", tipoPagamento: "PIX", situacao: "EFETIVADO", valorPago: valorTotal }],
    });
  for (const value of [1800, 3000]) sell(value, "facebook");
  // No ad has this source, so these 70 must appear in none of the revenues below.
  sell(70, "jornal");
  const roi = (more: object) =>
    call<GetROIResponseJson>("POST", "/marketing/ads/roi", { dateFrom: date, dateTo: date, ...more });
  expect(await roi({ platform: "ADS_PLATFORM_META" })).toMatchObject({
    spend: 1200,
    revenue: 4800,
    orders: 2,
    roi: 3,
    byPaymentType: [{ paymentType: "PIX", value: 4800 }],
  });
  // Spend of 100 without a buyer gives (0 - 100) / 100 = -1, a total loss.
  expect(await roi({ accountId: "g" })).toMatchObject({ spend: 100, roi: -1 });
  // Buyers of another account with the same source are not this one's.
  ads.create({ accountId: "h", utmSource: "google", utmCampaign: "busca", days: [{ date, spend: 50 }] });
  // The source alone would fit account g as well; the campaign name is what assigns this sale to
  // h.
  sell(200, "google", "busca");
  // (200 - 50) / 50 = 3.
  expect(await roi({ accountId: "h" })).toMatchObject({ spend: 50, revenue: 200, roi: 3 });
  ads.create({ accountId: "g", utmSource: "google", utmCampaign: "marca", days: [] });
  expect((await roi({ accountId: "g" })).revenue ?? 0).toBe(0);
  // Nor are they an account's that has no campaigns there, or none that could be told from the others'.
  expect((await roi({ accountId: "m", utmSource: "google" })).revenue ?? 0).toBe(0);
  // Meta has no campaign with this source, so asking for both together must not bring in Google's
  // buyers.
  expect((await roi({ platform: "ADS_PLATFORM_META", utmSource: "Google" })).revenue ?? 0).toBe(0);
  // Same source as others but no campaign name, so its buyers cannot be told apart from theirs.
  ads.create({ accountId: "i", utmSource: "Google", days: [{ date, spend: 10 }] });
  // An exact comparison: a return in the answer would make it fail, so none is given here.
  expect(await roi({ accountId: "i" })).toEqual({ spend: 10, orders: 0, revenue: 0, byPaymentType: [] });
  // Two accounts with a campaign of the same name do not both get its buyers.
  ads.create({ accountId: "j", utmSource: "google", utmCampaign: "Busca", days: [{ date, spend: 20 }] });
  // "Busca" and the "busca" of account h count as the same name despite the capital letter.
  expect(await roi({ accountId: "j" })).toEqual({ spend: 20, orders: 0, revenue: 0, byPaymentType: [] });
  // Without a filter the sum is 4800 + 200; the sale that was withheld from h and j is counted
  // once, and the 70 stay out.
  expect(await roi({})).toMatchObject({ revenue: 5000 });
});

it("a journey makes a campaign for each message, renews it the next time, and lets it go only while it is active", async () => {
  const segment = ana.records(SegmentSchema).create({
    kind: "list",
    name: "Clube",
    contacts: [{ id: "1", name: "Bia", email: "bia@abre.example", phone: "31988887777", status: "active" }],
  });
  // Starting tomorrow keeps the campaigns from being due while the test looks at them.
  const startsAt = new Date(Date.now() + 86_400_000).toISOString();
  const step = (type: string, configuration: object) => ({ type, configuration: JSON.stringify(configuration) });
  const steps = [
    step("EMAIL", { integrationId: "system_smtp", subject: "Oi", text: "Olá, {{nome}} <3" }),
    step("WAIT", { days: 3 }),
    step("WHATSAPP", { integrationId: "zap", text: "Tudo bem?" }),
    step("WEBHOOK", { url: "https://x.example/a" }),
  ];
  // The request asks for an active journey, yet a new one must come back as a draft: starting it
  // is a step of its own.
  const { automation } = await call<{ automation: AutomationJson }>("POST", "/marketing/automations", {
    automation: { name: "Boas-vindas", segmentId: segment.id, startsAt, steps, status: "active" },
  });
  expect(automation).toMatchObject({
    status: "draft",
    channelsSummary: "Enviar Email, Enviar WhatsApp, Webhook",
    stepSummary: "4 etapas",
  });
  const generate = () =>
    call<GenerateCampaignsResponseJson>("POST", `/marketing/automations/${automation.id}/generate-campaigns`);
  // Four steps give two campaigns, as the wait and the webhook are not messages.
  expect(await generate()).toMatchObject({ campaignsCreated: 2, campaignsUpdated: 0 });
  // Generating again must update the same two campaigns, not add two more.
  const again = await generate();
  expect(again).toMatchObject({ campaignsCreated: 0, campaignsUpdated: 2 });
  const campaigns = () =>
    ana
      .records(CampaignSchema)
      .list({ match: { automationId: automation.id! } })
      .toSorted((a, b) => a.number! - b.number!);
  // The distances from the start in days: the e-mail goes at once, the WhatsApp message after the
  // wait of three days.
  expect(campaigns().map(({ scheduledAt }) => (Date.parse(scheduledAt!) - Date.parse(startsAt)) / 86_400_000)).toEqual([
    0, 3,
  ]);
  // Plain text becomes an HTML paragraph in which "<" is escaped, while the placeholder {{nome}}
  // stays intact for filling in later.
  expect(ana.records(CreativeSchema).get(campaigns()[0]!.creativeId!).htmlContent).toBe("<p>Olá, {{nome}} &#60;3</p>");
  const set = (status: string) =>
    call("PUT", "/marketing/automations", {
      id: automation.id,
      automation: { status },
      updateMask: { paths: ["status"] },
    });
  // Cuts the 16 characters of the enum prefix, so that SCHEDULED or DRAFT remains.
  const states = () => campaigns().map(({ status }) => status!.slice(16));
  await set("active");
  expect(states()).toEqual(["SCHEDULED", "SCHEDULED"]);
  await set("paused");
  expect(states()).toEqual(["DRAFT", "DRAFT"]);
  await set("active");
  // Keeps the e-mail and the wait. The campaign of the dropped WhatsApp step is not deleted but
  // goes back to draft, so it will not be sent.
  await call("PUT", "/marketing/automations", {
    id: automation.id,
    automation: { steps: again.automation!.steps!.slice(0, 2) },
    updateMask: { paths: ["steps"] },
  });
  expect(states()).toEqual(["SCHEDULED", "DRAFT"]);
});

it("a journey that stood still goes on with its next step; the others keep their distance", async () => {
  const day = 86_400_000;
  const segment = ana.records(SegmentSchema).create({
    kind: "list",
    name: "Parada",
    contacts: [{ id: "1", name: "Bia", email: "bia@parada.example", status: "active" }],
  });
  const mail = (subject: string) => ({
    type: "EMAIL",
    configuration: JSON.stringify({ integrationId: "system_smtp", subject, text: subject }),
  });
  const wait = { type: "WAIT", configuration: '{"days":2}' };
  // Nine days ago, all three messages would be overdue by plain arithmetic, at days -9, -7 and -5
  // from now.
  const startsAt = new Date(Date.now() - 9 * day).toISOString();
  const { automation } = await call<{ automation: AutomationJson }>("POST", "/marketing/automations", {
    automation: {
      name: "Parada",
      segmentId: segment.id,
      startsAt,
      steps: [mail("um"), wait, mail("dois"), wait, mail("três")],
    },
  });
  const set = (status: string) =>
    call("PUT", "/marketing/automations", {
      id: automation.id,
      automation: { status },
      updateMask: { paths: ["status"] },
    });
  const campaigns = () =>
    ana
      .records(CampaignSchema)
      .list({ match: { automationId: automation.id! } })
      .toSorted((a, b) => a.number! - b.number!);
  // Days from now, rounded. A tiny negative distance rounds to -0, which toEqual tells apart from
  // 0, hence the "|| 0".
  const days = () =>
    campaigns().map(({ status, scheduledAt }) => [
      status!.slice(16),
      Math.round((Date.parse(scheduledAt!) - Date.now()) / day) || 0,
    ]);
  // Starting late moves the first message to now and the others after it, so they do not all go
  // out at once.
  await set("active");
  expect(days()).toEqual([
    ["SCHEDULED", 0],
    ["SCHEDULED", 2],
    ["SCHEDULED", 4],
  ]);
  await startDue(ana.store);
  expect(days()).toEqual([
    ["COMPLETED", 0],
    ["SCHEDULED", 2],
    ["SCHEDULED", 4],
  ]);
  // Only Date is faked, so real timers and promises go on working. Five days later the second
  // message is three days late.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * day });
  await startDue(ana.store);
  // The late message goes out now, and the third moves to two days from now; by its old date, 4 -
  // 5, it would have been due as well.
  expect(days()).toEqual([
    ["COMPLETED", -5],
    ["COMPLETED", 0],
    ["SCHEDULED", 2],
  ]);
  // Whoever throws away what has gone out, and makes the campaigns anew, writes to nobody again.
  await call("DELETE", `/marketing/campaigns/${campaigns()[0]!.id}`);
  await call("POST", `/marketing/automations/${automation.id}/generate-campaigns`);
  await startDue(ana.store);
  // One mail for "um" and one for "dois", although the first campaign was deleted and generated
  // again.
  expect(mailsTo(ana.store, "bia@parada.example")).toHaveLength(2);
  // Later tests work out their dates from the real clock.
  vi.useRealTimers();
});

it("an active journey sends what it shows: new and changed steps need nothing more, and what was called off stays off", async () => {
  const segment = ana.records(SegmentSchema).create({
    kind: "list",
    name: "Ativa",
    contacts: [{ id: "1", name: "Bia", email: "bia@ativa.example", status: "active" }],
  });
  const mail = (subject: string, more = {}) => ({
    type: "EMAIL",
    configuration: JSON.stringify({ integrationId: "system_smtp", subject, text: subject, ...more }),
  });
  const wait = (days: number) => ({ type: "WAIT", configuration: JSON.stringify({ days }) });
  const startsAt = new Date(Date.now() + 86_400_000).toISOString();
  // Not a constant, because save replaces it with the answer of the latest update.
  let { automation } = await call<{ automation: AutomationJson }>("POST", "/marketing/automations", {
    automation: { name: "Viva", segmentId: segment.id, startsAt, steps: [mail("um"), wait(1), mail("dois")] },
  });
  // Names just the given fields in the mask, so an update of the steps leaves the status alone and
  // the other way round.
  const save = async (changes: AutomationJson) =>
    void ({ automation } = await call<{ automation: AutomationJson }>("PUT", "/marketing/automations", {
      id: automation.id,
      automation: changes,
      updateMask: { paths: Object.keys(changes) },
    }));
  const campaigns = () =>
    ana
      .records(CampaignSchema)
      .list({ match: { automationId: automation.id! } })
      .toSorted((a, b) => a.number! - b.number!);
  const shown = () =>
    campaigns().map(({ subject, status, scheduledAt }) => [
      subject,
      status!.slice(16),
      Math.round((Date.parse(scheduledAt!) - Date.parse(startsAt)) / 86_400_000),
    ]);
  await call("POST", `/marketing/automations/${automation.id}/generate-campaigns`);
  // Starts from the stored steps, so that a changed step keeps whatever else was saved with it.
  const steps = (change: (steps: object[]) => object[]) => ({
    steps: change(ana.records(AutomationSchema).get(automation.id!).steps!) as AutomationJson["steps"],
  });
  // Changed after its campaign was made, and before the journey begins.
  await save(steps(([first, ...rest]) => [{ ...first, ...mail("Um") }, ...rest]));
  // Starting the journey must carry the new text "Um" into the campaign that was generated with
  // "um".
  await save({ status: "active" });
  expect(shown()).toEqual([
    ["Um", "SCHEDULED", 0],
    ["dois", "SCHEDULED", 1],
  ]);
  // Calls off one message of a running journey; the change of steps that follows must not schedule
  // it again.
  await call("POST", `/marketing/campaigns/${campaigns()[0]!.id}/cancel`);
  // The first wait grows from one day to two, and a message is added one day after that, so "três"
  // falls on day 2 + 1 = 3 without a call to generate.
  await save(steps(([first, pause, last]) => [first!, { ...pause, ...wait(2) }, last!, wait(1), mail("três")]));
  expect(shown()).toEqual([
    ["Um", "DRAFT", 0],
    ["dois", "SCHEDULED", 2],
    ["três", "SCHEDULED", 3],
  ]);
  // A message without subject and text cannot be sent, so an active journey refuses to take it in.
  expect(await outcome(save(steps((all) => [...all, mail("")])))).toMatch("A jornada está ativa");
});

it("calls a webhook once, when its step has come", async () => {
  const steps = [
    { type: "WEBHOOK", configuration: JSON.stringify({ url: "https://x.example/b" }) },
    { type: "WAIT", configuration: '{"days":2}' },
    { type: "WEBHOOK", configuration: JSON.stringify({ url: "https://x.example/c" }) },
  ];
  const segment = ana.records(SegmentSchema).create({ kind: "list", name: "Outra" });
  // Started a minute ago, so the first webhook is due and the second, two days later, is not.
  const { automation } = await call<{ automation: AutomationJson }>("POST", "/marketing/automations", {
    automation: { name: "Aviso", segmentId: segment.id, startsAt: new Date(Date.now() - 60_000).toISOString(), steps },
  });
  await call("PUT", "/marketing/automations", {
    id: automation.id,
    automation: { status: "active" },
    updateMask: { paths: ["status"] },
  });
  const called: string[] = [];
  // Stands in for the network: it notes the address and answers with success.
  const post = async (url: string) => (called.push(url), { status: 200, text: "" });
  // Three rounds in a row must lead to a single call, so the journey has to remember what it has
  // called.
  for (let look = 0; look < 3; look++) await callDue(ana.store, post);
  expect(called).toEqual(["https://x.example/b"]);
  // A copy is a journey of its own and has called nothing yet, so the first webhook is called once
  // more for it.
  const copy = await call<{ automation: AutomationJson }>("POST", "/marketing/automations", {
    automation: { ...automation, id: "", name: "Cópia" },
  });
  await call("PUT", "/marketing/automations", {
    id: copy.automation.id,
    automation: { status: "active" },
    updateMask: { paths: ["status"] },
  });
  await callDue(ana.store, post);
  expect(called).toHaveLength(2);
});

it("a journey that comes back out of the bin waits for somebody to start it, and for its texts", async () => {
  const segment = ana.records(SegmentSchema).create({ kind: "list", name: "Clube" });
  const creative = ana.records(CreativeSchema).create({ name: "Convite", templateType: "whatsapp", textContent: "Oi" });
  const steps = [
    { type: "WEBHOOK", configuration: JSON.stringify({ url: "https://x.example/f" }) },
    { type: "WAIT", configuration: JSON.stringify({ days: 1 }) },
    {
      type: "WHATSAPP",
      configuration: JSON.stringify({ integrationId: "zap", creativeId: creative.id, creativeName: "Convite" }),
    },
  ];
  const { automation } = await call<{ automation: AutomationJson }>("POST", "/marketing/automations", {
    automation: { name: "Volta", segmentId: segment.id, steps },
  });
  const start = () =>
    call("PUT", "/marketing/automations", {
      id: automation.id,
      automation: { status: "active" },
      updateMask: { paths: ["status"] },
    });
  await start();
  // The journey is deleted while active and then restored; it must not come back running, or its
  // webhook would be called at once.
  await call("DELETE", `/marketing/automations/${automation.id}`);
  ana.records(AutomationSchema).restore(automation.id!);
  const called = vi.fn().mockResolvedValue({ status: 200, text: "" });
  await callDue(ana.store, called);
  // Journeys of earlier tests share the store and may be due too, so just this test's address is
  // looked at.
  expect(called.mock.calls.filter(([url]) => url === "https://x.example/f")).toEqual([]);
  ana.records(CreativeSchema).hide(creative.id!);
  // Waits count as steps, so the WhatsApp message is number 3. Its text is gone, and starting has
  // to fail with the name of the missing creative.
  expect(await outcome(start())).toContain('Etapa 3: o criativo "Convite" foi excluído');
});

it("calls nothing more for a journey that is paused while a call is under way, and tells of the one that failed", async () => {
  // No wait lies between the two webhooks, so both are due in the same round.
  const steps = ["d", "e"].map((page) => ({
    type: "WEBHOOK",
    configuration: JSON.stringify({ url: `https://x.example/${page}` }),
  }));
  const segment = ana.records(SegmentSchema).create({ kind: "list", name: "Terceira" });
  const { automation } = await call<{ automation: AutomationJson }>("POST", "/marketing/automations", {
    automation: { name: "Parada", segmentId: segment.id, startsAt: new Date(Date.now() - 60_000).toISOString(), steps },
  });
  const turn = (status: string) =>
    call("PUT", "/marketing/automations", {
      id: automation.id,
      automation: { status },
      updateMask: { paths: ["status"] },
    });
  await turn("active");
  const called: string[] = [];
  // The journey is paused from within the first call. The second webhook may go out only if the
  // state is not looked at again in between.
  await callDue(ana.store, async (url) => {
    called.push(url);
    await turn("paused");
    return { status: 503, text: "" };
  });
  expect(called).toEqual(["https://x.example/d"]);
  // The newest notice has to name the journey, the host without the full address, and the error
  // code.
  expect(inboxOf(ana, "loja.admin").at(-1)).toMatchObject({
    title: "A jornada Parada chamou um webhook sem sucesso",
    body: expect.stringMatching(/^x\.example respondeu com o erro 503\./),
  });
});
