/*
 * Pins down which commands `menuOf` offers for a note. Made-up subjects go through `noteCommands`,
 * first as one open note for each family and situation, then as a list with none, one or two rows
 * selected. The comparisons cover order as well as content, so moving an entry in `noteCommands`
 * breaks them.
 */
import { expect, it } from "vitest";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { menuOf } from "@/core/commands";
import { type NoteCommandSubject, noteCommands } from "./commands";

/**
 * One flag answers both `may` and `can`, so a user here has every right or none. The cast stands
 * in for `service`, `form`, `screen` and `choosePhoto`, which no `when` or `isOff` reads.
 */
const menu = (tipo: string, notas: NfeJson[], { inDetail = true, may = true } = {}) =>
  menuOf(noteCommands, { tipo, notas, inDetail, may: () => may, can: () => may } as unknown as NoteCommandSubject);
const chave = "31261211444777000161550010000001231123456789";

it.each([
  ["nfe", { situacao: "DIGITADA" }, "Clonar nota"],
  ["nfe", { situacao: "DIGITADA", finalidadeEmissao: "dev" }, "Adicionar notas à devolução, Clonar nota"],
  ["nfe", { situacao: "PENDENTE", chave }, "Clonar nota, Recuperar protocolo"],
  ["nfe", { situacao: "CANCELADA", chave }, "Clonar nota, Recuperar protocolo"],
  [
    "nfce",
    { situacao: "AUTORIZADA", chave, xmlAutorizacao: "<nfeProc/>" },
    "Cancelar nota, Enviar XML, Baixar XML, Gerar devolução, Clonar nota, NF-e vinculadas, NF-e de reimpressão",
  ],
  [
    "nfeentrada",
    { situacao: "PENDENTE", chave },
    "Baixar XML, Consultar situação na SEFAZ, Confirmação da Operação, Ciência da Operação, Desconhecimento da Operação, Operação não Realizada",
  ],
  [
    "nfeentrada",
    { situacao: "ACEITA" },
    "Enviar XML, Baixar XML, Gerar devolução, NF-e vinculadas, Alterações de preços, Desfazer aceite, Confirmação da Operação",
  ],
])("an open %s that stands as %o offers its own commands", (tipo, note, offered) => {
  expect(
    menu(tipo, [note])
      .map(({ text }) => text)
      .join(", "),
  ).toBe(offered);
});

it("a list says what is to be chosen first, and offers nothing that the user may not do", () => {
  const off = (notas: NfeJson[]) =>
    menu("nfe", notas, { inDetail: false }).flatMap(({ cmd, hint }) => (hint ? `${cmd}: ${hint}` : []));
  // A single row satisfies both `lacksOne` and `lacksAny`, so no hint is left.
  expect(off([{ id: "1" }])).toEqual([]);
  expect(off([{ id: "1" }, { id: "2" }])).toEqual([
    "imprimir: Escolha uma nota",
    "autoriza: Escolha uma nota",
    "duplicaNF: Escolha uma nota",
  ]);
  expect(off([])).toContain("enviaXml: Escolha as notas");
  // These two remain because their `when` asks for no right in a list.
  expect(menu("nfe", [], { inDetail: false, may: false }).map(({ cmd }) => cmd)).toEqual(["imprimir", "enviaXml"]);
});
