import { reactive } from "vue";
import type { PedidoPartnershipJson } from "#schema/pedido/pedido_pb.js";
import { $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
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
  const state = reactive({ profissionais: [] as Person[], titulares: [] as Person[], isLoading: false, failure: "" });
  /** Holders are registered for each agreement; else anybody among the people may be one. */
  const hasOwnHolders = () => Boolean(useConfigStore().config?.vendasAutorizadas?.titularPorConvenio);
  let loaded = "";
  let newest = 0;

  function forget() {
    newest++;
    loaded = "";
    Object.assign(state, { profissionais: [], titulares: [], isLoading: false, failure: "" });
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
    const run = newest;
    state.isLoading = true;
    for (const list of [services, professionals, holders]) list.partnershipId = partnershipId;
    try {
      const allowed = await services.crudList({ pageSize: 1000 });
      if (run !== newest) return;
      service.servicosIdsFilter = allowed.map(({ serviceId = "" }) => serviceId);
      const who = await professionals.crudList({ pageSize: 1000 });
      if (run !== newest) return;
      state.profissionais = personsOf(who);
      if (!hasOwnHolders()) return;
      const covered = await holders.crudList({ pageSize: 1000 });
      if (run === newest) state.titulares = personsOf(covered);
    } catch (failure) {
      if (run !== newest) return;
      console.error("Error fetching partnership details", failure);
      loaded = "";
      state.failure = getErrorMessage(failure);
      $showMessage({
        title: "Convênio",
        type: "error",
        message: `Os dados do convênio não foram carregados: ${state.failure}`,
      });
    } finally {
      if (run === newest) state.isLoading = false;
    }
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
