/*
 * Holds the state of the first-steps wizard and moves the user through it. `open` resets the state
 * and shows the first step; `next` saves the company when leaving its step, and `goTo` loads it on
 * entering. A failed load or save leaves its message in `loadFailure` or `saveFailure` without
 * blocking the way forward. `finishOnboarding` hides the wizard, records the completion on the
 * server and then in the store, and reports to `onClosed`.
 */
import { computed, ref, shallowRef } from "vue";
import { useWhiteLabel } from "@/core/brand/whiteLabel";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { OrgConfigService } from "@/core/config/OrgConfigService";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { atualizaOrgDoStore } from "@/core/config/identity";
import { SeedDataService } from "./SeedDataService";

type StepId = "welcome" | "company" | "seed-data" | "tour" | "done";

/** The company's own data, and what fills its registers, belong to those who look after it. */
const COMPANY_STEPS: StepId[] = ["company", "seed-data"];

export function useOnboarding(onClosed: (isFinished: boolean) => void) {
  const store = useAppStore();
  const { systemName } = useWhiteLabel();
  const service = new SeedDataService();

  const allSteps = computed<{ id: StepId; title: string }[]>(() => [
    { id: "welcome", title: `Bem-vindo ao ${systemName.value}` },
    { id: "company", title: "Dados da Empresa" },
    { id: "seed-data", title: "Dados de Exemplo" },
    { id: "tour", title: "Conhecendo o Sistema" },
    { id: "done", title: "Configuração Completa" },
  ]);
  // Without the permission the list is welcome, tour, done, so index 1 means the tour and not the
  // company. Look positions up by id.
  const steps = computed(() =>
    store.hasPermission("sistema.config.altera")
      ? allSteps.value
      : allSteps.value.filter(({ id }) => !COMPANY_STEPS.includes(id)),
  );

  const visible = ref(false);
  const index = ref(0);
  const step = computed(() => steps.value[index.value]!);
  /** The company being edited; nothing until it is loaded. */
  const company = shallowRef<OrgConfigService>();
  const reading = useLoad();
  /** When the company's data are not saved, what was typed waits for another try. */
  const saving = useWork("", "inPlace");
  const isBusy = computed(() => reading.isBusy || saving.isBusy);

  function open() {
    index.value = 0;
    company.value = undefined;
    reading.drop();
    reading.failure = saving.failure = "";
    visible.value = true;
  }

  async function loadCompany() {
    // Coming back to the step must not overwrite what was typed. After a failed load the value is
    // still undefined, so entering again makes another try.
    if (company.value) return;
    const loaded = new OrgConfigService();
    await reading.run(
      () => loaded.loadConfig(),
      () => (company.value = loaded),
      {
        failed: "Os dados da empresa não foram carregados.",
        lost: (error) => console.error("[onboarding] erro ao carregar config", error),
      },
    );
  }

  /** False when the form shows something that its user can put right at once. */
  async function saveCompany(service: OrgConfigService): Promise<boolean> {
    const save = async () => {
      const saved = await service.saveConfig();
      if (!saved) return false;
      useConfigStore().setConfig(saved);
      atualizaOrgDoStore(saved);
    };
    const isSaved = await saving.run(save, {
      failed: "Os dados da empresa não foram salvos.",
      lost: (error) => console.error("[onboarding] erro ao salvar config", error),
    });
    // A server error leaves a message and counts as true, so the wizard goes on; a refusal by the
    // form leaves none and gives false, so the user stays.
    return isSaved || Boolean(saving.failure);
  }

  async function goTo(position: number) {
    // Covers `back` from the first step (-1), `next` on the last one, and `backToCompany` when
    // that step is hidden, as `findIndex` then gives -1.
    if (!steps.value[position]) return;
    index.value = position;
    if (step.value.id === "company") await loadCompany();
  }

  async function next() {
    // A second click during a load or save would otherwise save twice or skip a step.
    if (isBusy.value) return;
    if (step.value.id === "company" && company.value && !(await saveCompany(company.value))) return;
    await goTo(index.value + 1);
  }

  const back = () => goTo(index.value - 1);
  const backToCompany = () => goTo(steps.value.findIndex(({ id }) => id === "company"));

  /** Ends the first steps from wherever the user is; they do not open by themselves again. */
  async function finishOnboarding() {
    const isFinished = step.value.id === "done";
    visible.value = false;
    try {
      await service.completeOnboarding();
      // Read after the await, so that changes made to the login during the call are not
      // overwritten. When the call fails, the store stays unmarked.
      const { infoLogin } = store;
      // New users have no settings yet.
      const metadata = { ...infoLogin.settings?.metadata, onboardingCompleted: new Date().toISOString() };
      store.setInfoLogin({ ...infoLogin, settings: { ...infoLogin.settings, metadata } });
    } catch (error) {
      console.error("[onboarding] erro ao marcar onboarding completo", error);
    }
    // Runs after a failure too, so the caller always learns that the wizard has closed.
    onClosed(isFinished);
  }

  return {
    visible,
    steps,
    index,
    step,
    company,
    isBusy,
    loadFailure: computed(() => reading.failure),
    saveFailure: computed(() => saving.failure),
    open,
    loadCompany,
    next,
    back,
    backToCompany,
    finishOnboarding,
  };
}
