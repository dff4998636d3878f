import { reactive, toRef } from "vue";
import type { PedidoPartnershipJson } from "#schema/pedido/pedido_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useConfigStore } from "@/core/stores/config";
import {
  PartnershipContactService,
  PartnershipProfessionalService,
  PartnershipServiceLookupService,
} from "@/modules/partnerships/shared/agreementLists";
import type { AuthorizedSalesService } from "./AuthorizedSalesService";

interface Person {
  id: string;
  name: string;
}

/** The agreement of an authorization, and whom and what it allows. */
export function useAgreement(service: AuthorizedSalesService) {
  const services = new PartnershipServiceLookupService();
  const professionals = new PartnershipProfessionalService();
  const holders = new PartnershipContactService();
  const reading = useLoad("Convênio", "notice");
  const state = reactive({
    profissionais: [] as Person[],
    titulares: [] as Person[],
    isLoading: toRef(reading, "isBusy"),
  });
  /** Holders are registered for each agreement; else anybody among the people may be one. */
  const hasOwnHolders = () => Boolean(useConfigStore().config?.vendasAutorizadas?.titularPorConvenio);
  let loaded = "";

  function forget() {
    reading.drop();
    loaded = "";
    Object.assign(state, { profissionais: [], titulares: [] });
    service.servicosIdsFilter = [];
    for (const list of [services, professionals, holders]) list.partnershipId = "";
  }

  const personsOf = (rows: { personId?: string; personName?: string }[]): Person[] =>
    rows.map(({ personId = "", personName = "" }) => ({ id: personId, name: personName }));

  /** Asks what the agreement allows; the answers for one that was chosen before say nothing any more. */
  async function load(partnershipId = ""): Promise<void> {
    if (partnershipId === loaded) return;
    forget();
    if (!partnershipId) return;
    loaded = partnershipId;
    for (const list of [services, professionals, holders]) list.partnershipId = partnershipId;
    await reading.run(
      () =>
        Promise.all([
          services.crudList({ pageSize: 1000 }),
          professionals.crudList({ pageSize: 1000 }),
          hasOwnHolders() ? holders.crudList({ pageSize: 1000 }) : [],
        ]),
      ([allowed, who, covered]) => {
        service.servicosIdsFilter = allowed.map(({ serviceId = "" }) => serviceId);
        state.profissionais = personsOf(who);
        state.titulares = personsOf(covered);
      },
      {
        failed: (reason) => `Os dados do convênio não foram carregados: ${reason}`,
        // Forget the id, so that the next request loads the agreement again.
        lost: () => (loaded = ""),
      },
    );
  }

  /** Whom and what the one before allowed does not go with the new one. */
  function choose({ id = "", name = "" }: Partial<Person> = {}): Promise<void> {
    const nobody: PedidoPartnershipJson = {
      titularId: "",
      titularName: "",
      titularCpfCnpj: "",
      dependentId: "",
      dependentName: "",
      professionalId: "",
      professionalName: "",
    };
    service.record.partnership = { ...service.record.partnership, ...nobody, partnershipId: id, partnershipName: name };
    forget();
    return load(id);
  }

  return { state, load, choose, hasOwnHolders };
}
