import { ref, shallowRef } from "vue";
import type { ConfigJson } from "#schema/config/config_pb.js";
import { usesModule } from "@/core/config/modulesInUse";
import { $alert } from "@/core/dialogs";
import type { OrgConfigService } from "@/core/config/OrgConfigService";

export interface Module {
  key: string;
  name: string;
  /** What it does, in one sentence. */
  description: string;
  icon: string;
}

export const modules: Module[] = [
  { key: "vendas", name: "Vendas", description: "Orçamentos, pedidos e comissões.", icon: "ri-shopping-cart-2-line" },
  {
    key: "pdv",
    name: "Ponto de venda",
    description: "Venda no balcão, com caixa, balança e cartão.",
    icon: "ri-store-2-line",
  },
  {
    key: "mesas",
    name: "Mesas e comandas",
    description: "Consumo por mesa ou comanda, com envio para a cozinha.",
    icon: "ri-restaurant-line",
  },
  { key: "estoque", name: "Estoque", description: "Produtos, lotes, inventário e reposição.", icon: "ri-archive-line" },
  {
    key: "compras",
    name: "Compras",
    description: "Cotações, pedidos a fornecedores e entrada de notas.",
    icon: "ri-truck-line",
  },
  { key: "producao", name: "Produção", description: "Fichas técnicas e ordens de produção.", icon: "ri-hammer-line" },
  {
    key: "fiscal",
    name: "Notas fiscais",
    description: "NF-e, NFC-e e NFS-e, com os arquivos para o contador.",
    icon: "ri-file-list-3-line",
  },
  {
    key: "financeiro",
    name: "Financeiro",
    description: "Contas a pagar e a receber, caixa e conciliação.",
    icon: "ri-money-dollar-circle-line",
  },
  {
    key: "contratos",
    name: "Contratos",
    description: "Cobranças que se repetem, com reajuste e renovação.",
    icon: "ri-file-text-line",
  },
  {
    key: "servicos",
    name: "Ordens de serviço",
    description: "Assistência e manutenção, do pedido à entrega.",
    icon: "ri-tools-line",
  },
  {
    key: "crm",
    name: "CRM e agenda",
    description: "Negociações em andamento, tarefas e visitas.",
    icon: "ri-calendar-check-line",
  },
  {
    key: "atendimento",
    name: "Atendimento",
    description: "Conversas com clientes por WhatsApp, e-mail e site.",
    icon: "ri-customer-service-2-line",
  },
  { key: "marketing", name: "Marketing", description: "Campanhas, cupons e fidelidade.", icon: "ri-megaphone-line" },
  {
    key: "loja",
    name: "Loja virtual",
    description: "Catálogo, carrinho e pagamento pela internet.",
    icon: "ri-shopping-bag-3-line",
  },
  {
    key: "portal",
    name: "Portal do cliente",
    description: "Pedidos, títulos e documentos que o cliente consulta sozinho.",
    icon: "ri-user-shared-line",
  },
  {
    key: "posto",
    name: "Posto de combustível",
    description: "Bombas, tanques, abastecimentos e frotas.",
    icon: "ri-gas-station-line",
  },
  { key: "otica", name: "Ótica", description: "Receitas, lentes e pedidos ao laboratório.", icon: "ri-glasses-line" },
  {
    key: "farmacia",
    name: "Farmácia",
    description: "Medicamentos controlados e envio ao SNGPC.",
    icon: "ri-capsule-line",
  },
];

type InUse = NonNullable<ConfigJson["modulosEmUso"]>;

const PAUSE_MS = 400;

/**
 * The modules that the company says it uses. Each change saves itself after a short pause; only one save is on its way
 * at a time, and what the user changes meanwhile goes with the next one.
 */
export function useModulesInUse(service: OrgConfigService, publish: (config: ConfigJson) => void) {
  /** Always a new map after a change, so that a changed one is known by not being the same. */
  const inUse = shallowRef<InUse>({});
  const isSaving = ref(false);
  let lastSaved: InUse = {};
  const trade = ref("");
  let timer: ReturnType<typeof setTimeout> | undefined;

  function schedule() {
    clearTimeout(timer);
    timer = setTimeout(save, PAUSE_MS);
  }

  async function load(): Promise<void> {
    const { modulosEmUso = {}, ramoAtividade = "" } = await service.loadConfig();
    inUse.value = lastSaved = modulosEmUso;
    trade.value = ramoAtividade;
  }

  const uses = (key: string): boolean => usesModule({ modulosEmUso: inUse.value, ramoAtividade: trade.value }, key);

  function change(key: string, isUsed: boolean) {
    inUse.value = { ...inUse.value, [key]: isUsed };
    schedule();
  }

  async function save(): Promise<void> {
    if (isSaving.value) return schedule();
    isSaving.value = true;
    const sent = inUse.value;
    service.record.modulosEmUso = sent;
    try {
      const config = await service.saveConfig();
      if (!config) return;
      config.modulosEmUso = inUse.value;
      lastSaved = sent;
      publish(config);
      if (inUse.value !== sent) schedule();
    } catch (error) {
      clearTimeout(timer);
      inUse.value = service.record.modulosEmUso = lastSaved;
      const text = (error as Error | undefined)?.message || "Tente novamente.";
      void $alert({ title: "Não foi possível salvar", text, icon: "error" });
    } finally {
      isSaving.value = false;
    }
  }

  return { inUse, isSaving, load, uses, change };
}
