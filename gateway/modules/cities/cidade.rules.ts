/** The register of cities, with all municipalities. The maker may change it; cities that he deleted are not added again. */
import { CidadeSchema, type CidadeJson } from "#schema/endereco/cidade/cidade_pb.js";
import { atStart } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";

const FILLED = "gateway.Cities";
const KIND = CidadeSchema.typeName;

export async function fillCities(store: Store): Promise<void> {
  if (store.get(FILLED, "", "filled")) return;
  const { municipalities } = await import("../../../src/core/brazil/data/cities.ts");
  store.transaction(() => {
    const known = [...store.list(KIND, ""), ...store.list(KIND, "", { deleted: true })];
    const codes = new Set(known.map(({ data }) => (data as CidadeJson).codigoIbge));
    const now = new Date().toISOString();
    const fields = { createdAt: now, updatedAt: now, userName: "Sistema" };
    // Write without a history: there are thousands, and no user made them.
    for (const { code, name, uf } of municipalities()) {
      if (codes.has(code)) continue;
      const id = code.padStart(24, "0");
      store.put(KIND, "", { id, data: { id, nome: name, uf, codigoIbge: code, fields } });
    }
    store.put(FILLED, "", { id: "filled", data: { at: now } });
  });
}
atStart(fillCities);
