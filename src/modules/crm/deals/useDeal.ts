/*
 * Gathers what the screen of one deal needs into a single object. The service's record is the
 * shared state: funnel, customer, steps and advice all get the same deal ref, so what one of them
 * writes the others see. Two callbacks lead back out of it: a finished step reloads the board and
 * the activities, and a suggestion is handed to the activities panel as a draft.
 */
import { computed, nextTick, type Ref, shallowRef, watch } from "vue";
import type { PersonJson } from "#schema/person/person_pb.js";
import { ActivityService as activityCalls } from "#schema/crm_activity/crm_activity_calls.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { formatPhone } from "@/core/format/text";
import { PersonService } from "@/modules/people/shared/PersonService";
import type { Activity } from "../shared/activityTypes";
import type { Deal, DealService } from "../shared/DealService";
import { freshnessOf } from "../shared/freshness";
import { isOpenDeal, outcomeOf } from "../shared/outcomes";
import { useDealAdvice } from "./useDealAdvice";
import { useDealFunnel } from "./useDealFunnel";
import { useDealSteps } from "./useDealSteps";

export interface ActivitiesPanel {
  openCreateDialogFromDraft(draft: Activity): void;
  loadActivities(): unknown;
}

/**
 * These are functions and not values, because the panel can be missing at one moment and there at
 * the next; each use asks again.
 */
interface Surroundings {
  reloadKanban: () => unknown;
  activities: () => ActivitiesPanel | null | undefined;
  showActivities: () => void;
}

/** The deal's customer, with his contacts. */
function useDealPerson(deal: Ref<Deal>) {
  const person = shallowRef<PersonJson>();
  const contacts = computed(() => person.value?.contacts ?? []);
  const load = useLoad();

  function loadPerson(id = "") {
    // Only a customer who is here with at least one contact is kept. With an empty contact list he
    // is fetched again, since the list may not have come along.
    if (person.value?.id === id && person.value?.contacts?.length) return;
    person.value = undefined;
    void load.run(
      () => (id ? new PersonService().crudGet(id) : undefined),
      (found) => (person.value = found),
    );
  }
  function choosePerson(item: (PersonJson & { nome?: string }) | null) {
    // An answer still on its way for the former customer would otherwise overwrite this choice.
    load.drop();
    Object.assign(deal.value, { personId: item?.id ?? "", personName: item?.name ?? item?.nome ?? "" });
    // The watcher below runs after this function has ended. By then person is the chosen item, so
    // a choice that brings its contacts causes no request.
    if (item?.contacts) person.value = item;
    else if (item?.id && person.value?.id === item.id)
      person.value = { ...person.value, ...item, name: item.name ?? person.value.name };
    else loadPerson(item?.id);
  }
  // Catches a customer who changes without choosePerson, as when another deal is opened. The ids
  // are compared first, so a customer already set here is left alone.
  watch(
    () => deal.value.personId,
    (id) => void (id !== person.value?.id && loadPerson(id)),
    { immediate: true },
  );
  return { contacts, choosePerson };
}

/** The open deal: its funnel, its customer, its steps, and what an AI makes of it. */
export function useDeal(service: DealService, around: Surroundings) {
  const deal = computed(() => service.record);
  // isOpenDeal looks for the outcome inside dealData, so the deal's own outcome is wrapped to fit.
  const isOpen = computed(() => isOpenDeal({ dealData: { outcome: outcomeOf(deal.value.outcome) } }));
  const funnel = useDealFunnel(service, deal);
  const person = useDealPerson(deal);
  const steps = useDealSteps(service, deal, () => {
    around.reloadKanban();
    // Rules make tasks in a stage, which go once the deal is closed.
    around.activities()?.loadActivities();
  });
  const advice = useDealAdvice(service, deal, async (draft) => {
    around.showActivities();
    // The panel may be mounted only by showing the activities. Asked for before the DOM is
    // updated, it could still be null and the draft would be lost.
    await nextTick();
    around.activities()?.openCreateDialogFromDraft(draft);
  });

  const activities = shallowRef<Activity[]>([]);
  // Without this, nextActivity would go on showing a task of the deal that was open before.
  watch(
    () => deal.value.id,
    () => (activities.value = []),
  );
  const nextActivity = computed(
    () =>
      activities.value
        .filter(({ completedAt }) => !completedAt)
        .toSorted((a, b) => (a.dueAt ?? "9").localeCompare(b.dueAt ?? "9"))[0],
  );
  const coolingLabel = computed(() => {
    if (!deal.value.id || !isOpen.value) return "";
    const { level, label } = freshnessOf(deal.value, funnel.pipeline.value?.stages);
    return level === "fresh" ? "" : label;
  });

  /** A call that somebody places from here is noted as done. */
  async function noteCall({ phone: number, app }: { phone: string; app: string }) {
    const { id, personId = "" } = deal.value;
    if (!id || !number) return;
    // One time serves as due and completed, so the call never turns up as an open task in
    // nextActivity.
    const now = new Date().toISOString();
    const title = app === "WHATSAPP" ? `WhatsApp para ${formatPhone(number)}` : `Ligação para ${formatPhone(number)}`;
    try {
      await service.call(activityCalls.create, {
        activity: { dealId: id, personId, type: "ACTIVITY_TYPE_CALL", title, dueAt: now, completedAt: now },
      });
      around.activities()?.loadActivities();
    } catch {
      // The call goes on even if it could not be noted.
    }
  }

  // The parts are spread into one flat object: a name used by two of them would silently go to the
  // later one.
  return { deal, isOpen, ...funnel, ...person, ...steps, ...advice, activities, nextActivity, coolingLabel, noteCall };
}
