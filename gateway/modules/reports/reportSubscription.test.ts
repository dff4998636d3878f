import "../../core/zone.ts";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { ReportSubscriptionSchema, type ReportSubscriptionJson } from "#schema/report/subscription_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { startClock } from "../../core/starting.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";

let companies: TestCompanies;
beforeAll(async () => void (companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }])));
afterAll(() => {
  vi.useRealTimers();
  companies.close();
});

it("a scheduled report goes out once a day to the address that its user has by then, and says why it does not come", async () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 22, 12), toFake: ["Date", "setInterval", "clearInterval"] });
  const { store, system } = companies;
  const ana = companies.as("loja.admin");
  const user = system.users.update(ana.user.id!, { ...ana.user, email: "ana@antigo.example" });
  const { subscription } = await companies.call<{ subscription: ReportSubscriptionJson }>(
    ana,
    "POST",
    "/report-subscriptions",
    {
      subscription: {
        reportName: "PessoasLista",
        email: user.email,
        format: "REPORT_FORMAT_CSV",
        periodicidade: "PERIODICIDADE_DIARIA",
        hora: 8,
      },
    },
  );
  const run = async (day: number, hour: number, isDone: () => unknown) => {
    vi.setSystemTime(new Date(2026, 11, day, hour));
    startClock(store)();
    for (let tries = 0; tries < 200 && !isDone(); tries++) await pause(20);
  };
  const mails = (name: string) => mailsTo(store, `ana@${name}.example`).length;
  await run(23, 9, () => mails("antigo"));
  system.users.update(user.id!, { ...user, email: "ana@novo.example" });
  await run(24, 9, () => mails("novo"));
  expect([mails("antigo"), mails("novo")]).toEqual([1, 1]);
  // An accountant may get it from several companies.
  const [mail] = mailsTo(store, "ana@novo.example");
  expect([mail!.subject, mail!.files![0]!.name].map((text) => text.includes(", Loja"))).toEqual([true, true]);

  const records = ana.records(ReportSubscriptionSchema);
  records.update(subscription.id!, { ...records.get(subscription.id!), reportName: "gone" });
  const told = () => inboxOf(ana, user.id!).map(({ title }) => title);
  await run(25, 9, () => told().length);
  expect([told(), mails("novo")]).toEqual([['"gone" não foi enviado'], 1]);
});
