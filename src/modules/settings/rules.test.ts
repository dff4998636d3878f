import { createPinia, setActivePinia } from "pinia";
import { describe, expect, it, vi } from "vitest";
import type { ContadorAcompanhamentoSituacaoJson } from "#schema/config/fiscal_pb.js";
import { useAppStore } from "@/core/stores/app";
import { avisoTrocaContador, confirmaTrocaContador } from "@/modules/partner/shared/accountant";
import { certificateState, fileRefusal } from "./certificate";
import { atualizaOrgDoStore } from "@/core/config/identity";
import { whiteLabelBadge, whiteLabelReviewAlert } from "./whiteLabel";

const MB5 = 5 * 1024 * 1024;

it.each([
  ["loja.pfx", MB5, undefined],
  ["LOJA.P12", 10, undefined],
  ["loja.pfx", MB5 + 1, "no máximo 5 MB"],
  ["loja.pfx.pdf", 10, "extensão .pfx ou .p12"],
])("certificate file %s of %i bytes", (name, size, refusal) => {
  if (refusal) expect(fileRefusal({ name, size })).toContain(refusal);
  else expect(fileRefusal({ name, size })).toBeUndefined();
});

it.each([
  [undefined, "info", "Nenhum certificado"],
  [{ validade: "2026-06-01T11:00:00Z" }, "error", "venceu em 01/06/2026"],
  [{ validade: "2026-06-30T12:00:00Z" }, "warning", "vence em 30/06/2026"],
  [{ validade: "2027-06-01T12:00:00Z", titularCnpj: "98765432000110" }, "warning", "outro CNPJ"],
  [{ validade: "2027-06-01T12:00:00Z", titularCnpj: "12345678000276" }, "success", "válido até 01/06/2027"],
])("certificate %o", (certificate, type, text) => {
  const state = certificateState(certificate, "12.345.678/0001-95", new Date("2026-06-01T12:00:00Z"));
  expect(state).toEqual({ type, text: expect.stringContaining(text) });
});

describe("change of the accountant's e-mail", () => {
  const record = (email: string, state: string) => ({
    dfe: {
      contador: {
        email,
        acompanhamento: { situacao: `CONTADOR_ACOMPANHAMENTO_SITUACAO_${state}` as ContadorAcompanhamentoSituacaoJson },
      },
    },
  });

  it.each([
    ["only the letter case", "ATIVO", "Otavio@a.com ", "otavio@a.com", undefined],
    ["one who follows the company", "ATIVO", "otavio@a.com", "", "com otavio@a.com perde o acesso"],
    ["one who is invited", "CONVIDADO", "otavio@a.com", "bia@b.com", "enviado para otavio@a.com deixa de valer"],
    ["the first one", "ATIVO", "", "bia@b.com", undefined],
    ["one who does neither", "UNSPECIFIED", "otavio@a.com", "bia@b.com", undefined],
  ])("%s", (_, state, before, after, warning) => {
    const found = avisoTrocaContador(record(after, state), record(before, state));
    if (warning) expect(found).toContain(warning);
    else expect(found).toBeUndefined();
  });

  it("asks, and a refusal stops the save", async () => {
    const service = { record: record("bia@b.com", "ATIVO"), oldRecord: record("otavio@a.com", "ATIVO") };
    expect(await confirmaTrocaContador(service, vi.fn().mockResolvedValue("confirm"))).toBe(true);
    expect(await confirmaTrocaContador(service, vi.fn().mockRejectedValue("cancel"))).toBe(false);
  });
});

it("brings a new name into the session, also where the company is not in the list", () => {
  vi.stubGlobal("sessionStorage", { setItem() {}, removeItem() {} });
  setActivePinia(createPinia());
  const store = useAppStore();
  store.setInfoLogin({
    token: "t",
    orgs: [
      { id: "a", name: "A" },
      { id: "b", name: "B" },
    ],
  });
  const saved = { nome: "Nova", cpfCnpj: "1", orgCodinome: "N" };
  store.setCurrentOrg({ id: "b", groupId: "g" });
  atualizaOrgDoStore(saved);
  expect(store.infoLogin.orgs).toEqual([
    { id: "a", name: "A" },
    { id: "b", name: "Nova", cpfCnpj: "1", orgCodinome: "N" },
  ]);
  expect(store.currentOrg).toMatchObject({ id: "b", groupId: "g", name: "Nova" });
  store.setCurrentOrg({ id: "c" });
  atualizaOrgDoStore(saved);
  expect(store.currentOrg.name).toBe("Nova");
  expect(store.infoLogin.orgs).toHaveLength(2);
});

it.each([
  ["PENDING_APPROVAL", { activeSystemName: "Zelo" }, "Pendente de aprovação", "Sua marca “Zelo” continua ativa"],
  ["PENDING_APPROVAL", {}, "Pendente de aprovação", undefined],
  ["REJECTED", { reviewNote: "" }, "Rejeitado", "Solicitação rejeitada pela Tavensa"],
  ["INACTIVE", {}, "Inativo", undefined],
  ["ANOTHER", {}, "Não configurado", undefined],
])("brand in state %s %o", (state, more, badge, title) => {
  const status = `WHITE_LABEL_STATUS_${state}`;
  expect(whiteLabelBadge(status).text).toBe(badge);
  expect(whiteLabelReviewAlert({ status, ...more })?.title).toBe(title);
});
