/*
 * Sends trucks out with a manifest and ends it when the trip is over. Both steps share the town's
 * list of manifests, where an entry without `isOver` means that its truck is on the road. Such a
 * truck cannot be sent again, and only such a manifest can be ended.
 */
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { keyFor } from "../modules/transport/testing.ts";
import { manifests, type Manifest } from "./manifests.ts";
import { step } from "./story.ts";
import type { Town } from "./town.ts";

const plates = ["ABC1D23", "XYZ9K88"] as const;
const load = { uf: "MG", municipio: "Belo Horizonte", municipioCodigo: "3106200" };
const unload = { uf: "SP", municipio: "São Paulo", municipioCodigo: "3550308" };
const onRoad = (town: Town) => manifests(town).filter(({ isOver }) => !isOver);

/** A truck that is back may leave again as soon as its last manifest was ended. */
export const sendTruck = step<{ plate: string }>({
  hasHappened: true,
  weight: 2,
  // One open manifest per plate is the rule that this filter keeps.
  draw: (choice, town) => ({
    plate: choice.one(plates.filter((plate) => !onRoad(town).some((one) => one.plate === plate))),
  }),
  says: ({ plate }) => `Truck ${plate} is to leave for São Paulo with coffee, and Ana issues its manifest.`,
  take: async ({ plate }, town) => {
    // The list only grows here, so each manifest names a note of another number: 500 for the
    // first, 501 for the second.
    const nfes = [{ chave: keyFor("55", 500 + manifests(town).length) }];
    const { mdfe } = await town.call<{ mdfe: MdfeJson }>("Ana", "POST", "/mdfe", {
      mdfe: {
        ...{ serie: 1, tipoEmitente: 2, modalidade: 1, ufCarregamento: "MG", ufDescarregamento: "SP" },
        ...{ codigoUnidade: "01", formaEmissao: "1", valorCarga: 1640, pesoBrutoTotal: 120 },
        rodoviario: {
          ...{ tracaoPlaca: plate, tracaoUf: "MG", tracaoTara: 7500, tracaoCapacidadeKg: 14000 },
          ...{ tracaoCapacidadeM3: 45, tracaoTipoRodado: "01", tracaoTipoCarroceria: "02" },
        },
        condutores: [{ nome: "João Lima", cpf: "52998224725" }],
        carregamentos: [load],
        descarregamentos: [{ ...unload, nfes }],
        produtoPredominante: { tipoCarga: "05", nome: "Café torrado" },
      },
    });
    // Issuing takes the id of the manifest saved just before.
    await town.call("Ana", "POST", "/mdfe/emitir", { mdfe: { id: mdfe.id } });
    // Listed after it was issued, so a failed call leaves the truck free.
    manifests(town).push({ id: mdfe.id!, plate });
  },
});

export const endTrip = step<{ manifest: Manifest; breaksDown: boolean }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => ({ manifest: choice.one(onRoad(town)), breaksDown: choice.one([false, true]) }),
  says: ({ manifest, breaksDown }) =>
    `Truck ${manifest.plate} ${breaksDown ? "breaks down in Betim" : "arrives"}, and Ana ends its manifest.`,
  take: async ({ manifest, breaksDown }, town) => {
    // On arrival this is `false`, which adds nothing when spread, and the call bears the id alone.
    // A breakdown adds the place where the trip ended.
    const place = breaksDown && { municipioCodigo: "3106705", uf: "MG" };
    await town.call("Ana", "POST", "/mdfe/encerrar", { id: manifest.id, ...place });
    // The draw hands out the list's own object, so this frees the plate for `sendTruck`.
    manifest.isOver = true;
  },
});
