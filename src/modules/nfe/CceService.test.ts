/*
 * Checks that a new correction letter starts from the text of the last authorised one, and that
 * text already typed is kept.
 */
import { expect, it } from "vitest";
import type { CceJson } from "#schema/cce/cce_pb.js";
import { CceService } from "./CceService";

/**
 * The key has 44 digits, since the lookup does nothing with a key of another length.
 */
const chave = "31270412345678000195550010000000011000000018";

it("a further letter starts from what the last one says, also where its note is named only now", async () => {
  const service = new CceService();
  // The letter with the highest sequencia counts, whatever its place in the list.
  const letters: CceJson[] = [
    { situacao: "AUTORIZADA", sequencia: 2, correcao: "A transportadora é a Rápida, e são 2 volumes" },
    { situacao: "AUTORIZADA", sequencia: 1, correcao: "A transportadora é a Rápida" },
  ];
  service.crudList = async () => letters;
  service.setRecord();
  service.record.chave = chave;
  await service.repeteUltimaCarta();
  expect(service.record.correcao).toBe(letters[0]!.correcao);
  service.record.correcao = "O peso é de 45 kg";
  await service.repeteUltimaCarta();
  expect(service.record.correcao).toBe("O peso é de 45 kg");
});
