// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { enviaParaProducao } from "./production";

const job = (nome: string, itemId: string) => ({
  impressora: { nome, tipoConexao: "REDE", host: `192.168.0.${itemId}`, porta: 9100 },
  mesaCartao: "Mesa 12",
  itens: [{ itemId, nome: "Pizza", quantidade: 1 }],
});

it("prints where it can, names who failed, and repeats a lost confirmation instead of the print", async () => {
  const confirmed: unknown[] = [];
  let isDown = true;
  const call = vi.fn(async ({ path }: { path: string }, request: { itens: unknown[] }) => {
    if (!path.endsWith("/confirma")) return { jobs: confirmed.length ? [] : [job("Cozinha", "1"), job("Bar", "2")] };
    if (isDown) throw new Error("Sem conexão");
    confirmed.push(request.itens);
    return {};
  });
  const imprimeBytes = vi.fn(async (printer: object) => {
    if ((printer as { host: string }).host === "192.168.0.1") throw new Error("Sem papel");
  });
  const send = () => enviaParaProducao({ call } as never, "p1", {}, { imprimeBytes });
  await expect(send()).rejects.toThrow("Sem conexão");
  isDown = false;
  expect(await send()).toEqual({ semItens: true, falhas: [] });
  expect(imprimeBytes).toHaveBeenCalledTimes(2);
  expect(confirmed[0]).toEqual(
    expect.arrayContaining([
      { itemId: "2", impresso: true },
      { itemId: "1", impresso: false, erro: "Sem papel" },
    ]),
  );
});

it("asks again under the same key after a lost answer, and then for what was ordered since", async () => {
  const keys: string[] = [];
  const answers = [
    () => {
      throw new Error("Sem resposta");
    },
    () => ({ jobs: [job("Cozinha", "3")] }),
    () => ({ jobs: [job("Cozinha", "4")] }),
  ];
  const call = vi.fn(async ({ path }: { path: string }, _request: object, options?: { once?: { id: string } }) => {
    if (path.endsWith("/confirma")) return {};
    keys.push(options!.once!.id);
    return answers.shift()!();
  });
  const imprimeBytes = vi.fn(async (_printer: object) => undefined);
  const send = () => enviaParaProducao({ call } as never, "p2", {}, { imprimeBytes });
  await expect(send()).rejects.toThrow("Sem resposta");
  expect(await send()).toEqual({ semItens: false, falhas: [] });
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
  expect(imprimeBytes.mock.calls.map(([printer]) => (printer as { host: string }).host)).toEqual([
    "192.168.0.3",
    "192.168.0.4",
  ]);
});
