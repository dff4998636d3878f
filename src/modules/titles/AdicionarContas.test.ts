// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { registerScreen } from "@/core/screens";
import type { AnyRecord, AnyService } from "@/core/services/BaseService";
import AdicionarContas from "./AdicionarContas.vue";

const titles = [
  {
    id: "1",
    numero: 7,
    descricao: "Encomenda",
    pessoaNome: "Rita Prado",
    situacao: "PENDENTE",
    valor: 80,
    divida: 82.5,
    vencimento: "2027-01-10T03:00:00Z",
  },
  {
    id: "2",
    numero: 8,
    descricao: "Encomenda",
    pessoaNome: "Ana Reis",
    situacao: "QUITADO",
    valor: 30,
    divida: 0,
    vencimento: "2027-01-11T03:00:00Z",
  },
];

it("names customer, number, amount and due date of each title, and offers open ones alone where others are refused", async () => {
  setActivePinia(createPinia());
  const find = vi.fn(async ({ situacao }: AnyRecord) =>
    titles.filter((title) => !situacao || title.situacao === situacao),
  );
  registerScreen("Contas", async () => ({
    default: { render: () => null },
    lookupService: () => ({ find }) as unknown as AnyService,
  }));
  const offered = async (onlyOpen: boolean) => {
    const field = mount(AdicionarContas, {
      props: { component: "Contas", caption: "Adicionar conta", pickerTitle: "Contas", onlyOpen },
      attachTo: document.body,
    });
    await field.find("input").setValue("Encomenda");
    const rows = () =>
      [...document.querySelectorAll(".f-lookup__row")].map((row) =>
        [...row.children].map((cell) => cell.textContent!.replace(/\s/g, " ")),
      );
    await vi.waitFor(() => expect(rows().length).toBeGreaterThan(0));
    const found = rows();
    field.unmount();
    return found;
  };
  const open = ["Rita Prado", "nº 7 Encomenda", "R$ 82,50", "10/01/2027"];
  expect(await offered(true)).toEqual([open]);
  expect(await offered(false)).toEqual([open, ["Ana Reis", "nº 8 Encomenda", "R$ 30,00", "quitada"]]);
});
