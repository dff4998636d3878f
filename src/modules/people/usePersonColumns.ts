import { shallowRef } from "vue";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { CustomFieldService } from "@/modules/customFields/shared/CustomFieldService";
import { customColumns, personColumns } from "@/modules/people/shared/columns";

/** The columns of files with people; the company's own fields follow when they are here. */
export function usePersonColumns() {
  const columns = shallowRef(personColumns);
  void loadOrTell(
    "campos personalizados",
    () => new CustomFieldService().fieldsOf("person"),
    (fields) => (columns.value = [...personColumns, ...customColumns(fields)]),
  );
  return columns;
}
