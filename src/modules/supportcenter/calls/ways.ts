/** By what ways the company can call; read once for all conversations. */
import { shallowReactive } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { logged } from "../shared/logged";
import { SupportChannelService } from "../shared/SupportChannelService";
import { WidgetConfigService } from "../shared/WidgetConfigService";

const PHONE = 5;

/**
 * Only replacing `widgets` or `hasLine` updates what depends on them; a change inside one widget
 * goes unnoticed.
 */
export const callWays = shallowReactive({
  widgets: {} as Record<string, { allowVideoCalls?: boolean }>,
  hasLine: false,
});

const loading = useLoad();
/**
 * Both lists are requested at once, and a failure of either rejects the pair, so neither field is
 * filled from half an answer.
 */
export const loadCallWays = () =>
  loading.run(
    () =>
      Promise.all([
        new WidgetConfigService().listAll(),
        new SupportChannelService().crudList({ type: PHONE, onlyActive: true }),
      ]),
    ([widgets, lines]) => {
      callWays.widgets = Object.fromEntries(widgets.map((widget) => [widget.id!, widget]));
      callWays.hasLine = lines.length > 0;
    },
    { lost: logged("ler por onde a empresa pode ligar", "call") },
  );
