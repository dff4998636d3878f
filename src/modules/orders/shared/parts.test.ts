import { expect, it } from "vitest";
import type { OticaJson } from "#schema/pedido/optics_pb.js";
import { normalizaOtica } from "../../optics/shared/block.ts";
import { changedParts, PartGone, withParts } from "./parts.ts";

const stored: OticaJson = {
  receita: { tipo: "OCULOS" },
  od: { esferico: -1, cilindro: -0.5, eixo: 90 },
  acuidadeVisual: { sc: { olhoDireito: { longe: "20/40" } } },
  pares: [
    { id: "a", uso: "LONGE", laboratorio: { numeroOs: "7" } },
    { id: "b", uso: "PERTO" },
  ],
};
const edited = (change: (otica: OticaJson) => void): OticaJson => {
  const copy = structuredClone(stored);
  normalizaOtica(copy);
  change(copy);
  return copy;
};

it.each<[string, (otica: OticaJson) => void, string[]]>([
  ["nothing but blank fields", () => undefined, []],
  ["an eye counts as one", ({ od }) => void (od!.eixo = 80), ["od"]],
  [
    "a text of the acuity",
    ({ acuidadeVisual }) => void (acuidadeVisual!.sc!.olhoDireito!.perto = "J1"),
    ["acuidadeVisual.sc.olhoDireito.perto"],
  ],
  [
    "inside a pair",
    ({ pares }) => void Object.assign(pares![1]!, { conferencia: { oe: { esferico: 1 }, montadoPor: "Lia" } }),
    ["pares.b.conferencia.oe", "pares.b.conferencia.montadoPor"],
  ],
  ["a pair more and one less", (otica) => void (otica.pares = [otica.pares![0]!, { id: "c" }]), ["pares.b", "pares.c"]],
  ["an emptied field", ({ pares }) => void (pares![0]!.laboratorio!.numeroOs = ""), ["pares.a.laboratorio.numeroOs"]],
])("names what was changed: %s", (_name, change, paths) => {
  const after = edited(change);
  expect(changedParts(stored, after)).toEqual(paths);
  // Written into what is stored, they make the edited block.
  expect(changedParts(withParts(stored, after, paths), after)).toEqual([]);
});

it("keeps the work of two people", () => {
  const shop = edited(({ acuidadeVisual }) => void (acuidadeVisual!.sc!.olhoDireito!.longe = "20/20"));
  const workshop = edited(
    ({ pares }) => void (pares![0]!.conferencia = { od: { esferico: -1 }, oe: {}, conferidoPor: "Davi" }),
  );
  const first = withParts(stored, workshop, changedParts(stored, workshop));
  const both = withParts(first, shop, changedParts(stored, shop));
  expect(both).toMatchObject({
    acuidadeVisual: { sc: { olhoDireito: { longe: "20/20" } } },
    pares: [{ id: "a", laboratorio: { numeroOs: "7" }, conferencia: { conferidoPor: "Davi" } }, { id: "b" }],
  });
});

it("takes pairs that another program sends as a list", () => {
  const { pares, acuidadeVisual } = withParts(
    stored,
    { acuidadeVisual: {}, pares: [{ id: "b", lenteDescricao: "CR-39" }, { id: "c" }] },
    ["acuidade_visual", "pares"],
  );
  expect([pares, acuidadeVisual]).toEqual([
    [stored.pares![0], { id: "b", uso: "PERTO", lenteDescricao: "CR-39" }, { id: "c" }],
    {},
  ]);
});

it("does not bring a pair back that a colleague has taken out", () => {
  const workshop = edited(({ pares }) => void (pares![1]!.conferencia!.od = { esferico: 1 }));
  const without = { ...stored, pares: [stored.pares![0]!] };
  expect(() => withParts(without, workshop, changedParts(stored, workshop))).toThrow(PartGone);
  expect(withParts(without, workshop, changedParts(stored, workshop), () => undefined)).toEqual(without);
});
