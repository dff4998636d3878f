/*
 * Checks that a service order from the portal that stays untouched is named to the shop's admin a
 * single time, while one that was changed stays out. Creating, changing and telling share one
 * faked clock.
 */
import "../../core/zone.ts";
import { afterAll, expect, it, vi } from "vitest";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies } from "../../core/testCompanies.ts";
import { tellForgotten } from "./forgottenAnswers.rules.ts";
import { changeOrder, createOrder } from "./shared/orders.ts";

const shops = await makeWholeCompanies([{ id: "shop", name: "Oficina" }]);
afterAll(() => shops.close());

it("a service that a customer has asked for in the portal is named once, if nobody has touched it for days", () => {
  const ana = shops.as("shop.admin");
  const asked = (nome: string) =>
    createOrder(ana, { tipo: "os", origem: "portal", pessoa: { nome }, os: { defeitoReclamado: "Não liga" } }).id!;
  // Each step starts from the faked time, so the steps add up. Only Date is faked, and real timers
  // keep running.
  const later = (hours: number) => vi.setSystemTime(Date.now() + hours * 3_600_000);
  vi.useFakeTimers({ toFake: ["Date"] });
  asked("Rita");
  const touched = asked("Davi");
  later(1);
  changeOrder(ana, touched, (order) => ({ ...order, os: { ...order.os, parecerTecnico: "Liguei para ele" } }), {
    right: null,
  });
  const told = () =>
    inboxOf(ana, "shop.admin")
      .filter(({ title }) => title?.includes("espera"))
      .map(({ body }) => body);
  // Eight runs, a day apart: a repeated notice for Rita, or any for Davi, would lengthen the list.
  for (let day = 0; day < 8; day++) {
    later(24);
    tellForgotten(ana);
  }
  expect(told()).toEqual(["Rita pediu um serviço (Ordem de Serviço Nº 1)"]);
});
