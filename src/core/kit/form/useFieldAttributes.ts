import { computed, reactive, type Ref, useAttrs } from "vue";
import { cssLength } from "../lengths";
import type { FieldData } from "./useFieldValue";
import type { FieldProps } from "./useFormField";
import { entriesOf } from "./validation";

interface Shown {
  data: FieldData;
  isReadOnly: Ref<boolean>;
  isWrong: Ref<boolean>;
  keys: { keyup: (event: KeyboardEvent) => void; keypress: (event: KeyboardEvent) => void };
}

/** What the template of a control binds to the frame around its editor, and to the editor. */
export function useFieldAttributes(props: FieldProps, { data, isReadOnly, isWrong, keys }: Shown) {
  const attrs = useAttrs();
  const isRequired = computed(() =>
    entriesOf(props.validations).some((rule) => rule.required || rule.type === "required"),
  );
  const errorId = `${data.id}-error`;

  return reactive({
    isRequired,
    inputStyle: computed(() => ({ width: cssLength(props.width), height: cssLength(props.height) })),
    /** For the frame around the editor. */
    frame: computed(() => ({
      class: attrs.class,
      style: [{ width: cssLength(props.width) }, attrs.style as object],
      inputId: data.id,
      errorId,
      caption: props.caption,
      isRequired: isRequired.value,
      helpTitle: props.helpTitle,
      helpMessage: props.helpMessage,
      messages: data.validationMsg,
      // Half of what is being typed is always doubtful.
      warning: data.isFocused ? "" : props.warning,
      wrong: isWrong.value,
      visible: props.visible !== false,
    })),
    /** For the editor itself: its name for a screen reader, its state, and all attributes that the control does not name. */
    editor: computed(() => {
      const { class: _class, style: _style, ...others } = attrs;
      return {
        ...others,
        id: data.id,
        disabled: props.disabled,
        readonly: isReadOnly.value,
        "aria-description": props.helpMessage,
        "aria-required": isRequired.value || undefined,
        "aria-invalid": isWrong.value || undefined,
        "aria-describedby": data.validationMsg.length ? errorId : undefined,
        onKeyup: keys.keyup,
        onKeypress: keys.keypress,
      };
    }),
  });
}
