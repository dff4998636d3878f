// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { VisaoGeralResponseJson } from "#schema/parceiro/parceiro_pb.js";
import { usePortalMessageStore } from "@/modules/portal/shared/portalMessage";
import { accountantForm, accountantToSend } from "./accountantForm";
import { useParceiroCarteiraStore } from "./carteira";
import { allClients, overviewCells, passes, summaryCards, usageCells, usageChips } from "./cells";
import { competenciaPadrao, dataFinalPadrao, dataInicialPadrao, ParceiroService } from "./ParceiroService";
import { useParceiroPeriodoStore } from "./periodo";
import { registrationFault } from "./registration";
import { useParceiroAuthStore } from "./session";
import { useParceiroToastStore } from "./toast";
import { useDownload } from "./useDownload";

beforeEach(() => {
  sessionStorage.clear();
  setActivePinia(createPinia());
});
afterEach(() => void vi.useRealTimers());

it("proposes the month that has ended", () => {
  expect([competenciaPadrao("2027-01-31"), dataInicialPadrao("2027-01-31"), dataFinalPadrao("2027-01-31")]).toEqual([
    "2026-12",
    "2026-12-01",
    "2026-12-31",
  ]);
});

it("knows which period may be asked for", () => {
  const periodo = useParceiroPeriodoStore();
  periodo.competencia = "2026-11";
  expect([periodo.valid, periodo.payload, periodo.label]).toEqual([
    true,
    { competencia: "2026-11" },
    "competência 11/2026",
  ]);
  periodo.competencia = "";
  expect(periodo.valid).toBe(false);
  Object.assign(periodo, { mode: "intervalo", de: "2026-11-20", ate: "2026-12-03" });
  expect([periodo.valid, periodo.payload, periodo.spedCompetencia, periodo.label]).toEqual([
    true,
    { de: "2026-11-20", ate: "2026-12-03" },
    "2026-12",
    "20/11/2026 a 03/12/2026",
  ]);
  periodo.ate = "2026-11-19";
  expect(periodo.valid).toBe(false);
});

describe("the wallet", () => {
  /** Answers in the order in which the test gives them. */
  function held() {
    const waiting: ((answer: VisaoGeralResponseJson | Error) => void)[] = [];
    vi.spyOn(ParceiroService.prototype, "_executeRequest").mockImplementation(
      () =>
        new Promise((resolve, reject) =>
          waiting.push((answer) => (answer instanceof Error ? reject(answer) : resolve({ data: answer } as never))),
        ),
    );
    return waiting;
  }

  it("shows the newest answer, and nothing of who was here before", async () => {
    const waiting = held();
    const carteira = useParceiroCarteiraStore();
    const loads = [carteira.load(), carteira.refresh()];
    await vi.waitFor(() => expect(waiting).toHaveLength(2));
    waiting[1]!({ clientes: [{ orgId: "b", tom: "DANGER" }] });
    await loads[1];
    expect(carteira.loading).toBe(false);
    waiting[0]!({ clientes: [{ orgId: "a" }] });
    await loads[0];
    expect([
      carteira.findCliente("b")?.orgId,
      carteira.findCliente("a"),
      carteira.dangerCount,
      carteira.refreshCount,
    ]).toEqual(["b", null, 1, 1]);

    const failing = carteira.load();
    await vi.waitFor(() => expect(waiting).toHaveLength(3));
    waiting[2]!(new Error(""));
    await failing;
    expect([carteira.error, carteira.clientes.length]).toEqual(["Não foi possível carregar os clientes.", 1]);

    const late = carteira.load();
    await vi.waitFor(() => expect(waiting).toHaveLength(4));
    useParceiroAuthStore().signIn("other", { nome: "Outra" });
    waiting[3]!({ clientes: [{ orgId: "c" }] });
    await late;
    expect([carteira.clientes, carteira.loaded]).toEqual([[], false]);
  });
});

it("a later notice has its own time", () => {
  vi.useFakeTimers();
  const toast = useParceiroToastStore();
  toast.show("a");
  toast.show("b", 5000);
  vi.advanceTimersByTime(4999);
  expect(toast.text).toBe("b");
  vi.advanceTimersByTime(1);
  expect(toast.text).toBe("");
});

it("one file is downloaded at a time; an empty one is a failure", async () => {
  const { downloading, download } = useDownload();
  const second = vi.fn();
  let finish = (): void => undefined;
  const first = download(
    "a",
    () => new Promise((resolve) => (finish = () => resolve({ nome: "x.txt", conteudo: btoa("x"), quantidade: 1 }))),
  );
  await download("b", second);
  expect([second.mock.calls.length, downloading.value]).toEqual([0, "a"]);
  finish();
  await first;
  expect(useParceiroToastStore().text).toBe("1 documento no arquivo");
  await download("c", () => Promise.resolve({ conteudo: "" }));
  expect([usePortalMessageStore().message, useParceiroToastStore().text, downloading.value]).toEqual([
    "O arquivo voltou vazio.",
    "",
    "",
  ]);
});

const toneOf = (cliente: Parameters<typeof overviewCells>[0], index: number) => overviewCells(cliente)[index]!.tone;
it.each([
  ["four cancelled notes", toneOf({ canceladas: 4 }, 4), "success"],
  ["five cancelled notes", toneOf({ canceladas: 5 }, 4), "warning"],
  ["one denied note", toneOf({ denegadas: 1 }, 4), "danger"],
  ["a quarter less", toneOf({ variacao: -25 }, 8), "warning"],
  ["a quarter more", toneOf({ variacao: 25 }, 8), "warning"],
  ["a little more", toneOf({ variacao: 24.9 }, 8), "success"],
  [
    "no movement",
    overviewCells({ semMovimento: true })
      .slice(0, 5)
      .map(({ text, tone }) => text + tone)
      .join(),
    Array(5).fill("—neutral").join(),
  ],
  [
    "one denied note in the sum",
    summaryCards({ canceladas: 2, denegadas: 1 }).at(-1),
    { label: "Canceladas", value: "3", note: "1 denegada" },
  ],
  ["nobody ever came", usageCells({ diasSemAcesso: -1 }).at(-1)!.text, "Nunca"],
  ["somebody came today", usageCells({ diasSemAcesso: 0 }).at(-1)!.text, "Hoje"],
  ["somebody came lately", usageCells({ diasSemAcesso: 12 }).at(-1)!.text, "12d"],
])("the cells tell of %s", (_case, told, wanted) => expect(told).toEqual(wanted));

it("a second click on a chip shows all clients again", () => {
  const uso = { clientes: 4, emUso: 3, logins: 1, semAcesso30Dias: 1 };
  const [all, used, away] = usageChips(uso, allClients);
  expect([all!.note, used!.note]).toEqual(["1 acesso no período", "75% dos clientes"]);
  expect(usageChips(uso, used!.next)[1]).toMatchObject({ active: true, next: allClients });
  expect([-1, 0, 29, 30].filter((diasSemAcesso) => passes({ diasSemAcesso }, away!.next))).toEqual([-1, 30]);
});

it("sends an accountant as companies keep him", () => {
  const form = accountantForm({
    nome: " Nara ",
    cpfCnpj: "52998224725",
    ie: "123",
    isentoIe: true,
    endUf: "mg",
    endCep: "30140-071",
  });
  expect(form.cpfCnpj).toBe("529.982.247-25");
  expect(accountantToSend(form)).toMatchObject({
    nome: "Nara",
    cpfCnpj: "52998224725",
    ie: "",
    endUf: "MG",
    endCep: "30140071",
  });
  expect(registrationFault({ nome: "Nara", senha: "abcdefgh" })).toContain("letra maiúscula");
});
