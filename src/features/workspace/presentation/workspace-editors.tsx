/*
 * Shows the sheets for a new organisation and a new location, both built on one generic Editor.
 * Each hands over a table of fields whose keys also name the texts given to onSave, so they must
 * match what the workspace's create methods take. Editor keeps the texts while they are typed and
 * tells SheetForm through `check` whether the required ones are filled.
 */
import { useState } from 'react';
import { tabletTimeZone, timeZoneHint } from '@/core/time/zones';
import { FormField, SheetForm } from '@/core/ui';
import type { RangeWorkspaceController } from '../application/workspace-controller';

interface EditorProps {
  readonly workspace: RangeWorkspaceController;
}

export function OrganizationEditor({ workspace }: EditorProps) {
  return (
    <Editor
      title="Новая организация"
      fields={{
        name: { testId: 'organization-name-field', label: 'Название', isRequired: true },
        timezone: { ...timezoneField, testId: 'organization-timezone-field', initial: tabletTimeZone() },
      }}
      onSave={(texts) => workspace.createOrganization(texts)}
    />
  );
}

/**
 * The time zone starts as the organisation's own; the tablet's stands in when no organisation is
 * set.
 */
export function LocationEditor({ workspace }: EditorProps) {
  return (
    <Editor
      title="Новая точка"
      fields={{
        name: { testId: 'location-name-field', label: 'Название', isRequired: true },
        city: { label: 'Город' },
        address: { label: 'Адрес' },
        timezone: { ...timezoneField, initial: workspace.organization?.timezone ?? tabletTimeZone() },
      }}
      onSave={(texts) => workspace.createLocation(texts)}
    />
  );
}

interface Field {
  readonly testId?: string;
  readonly label: string;
  /** Under the field. */
  readonly hint?: string;
  readonly initial?: string;
  readonly isRequired?: boolean;
}

const timezoneField = { label: 'Часовой пояс IANA', hint: timeZoneHint, isRequired: true } as const;

/**
 * Name is inferred from the keys, so onSave gets a text under each of them and a misspelt key is
 * caught by the type check.
 */
interface EditorFrameProps<Name extends string> {
  readonly title: string;
  readonly fields: Readonly<Record<Name, Field>>;
  readonly onSave: (texts: Readonly<Record<Name, string>>) => Promise<unknown>;
}

/** A sheet with one text field for each value of a new record. */
function Editor<Name extends string>({ title, fields, onSave }: EditorFrameProps<Name>) {
  // Object.entries forgets the key type, hence the cast. The order of the keys is the order of the
  // fields on the sheet.
  const list = Object.entries<Field>(fields) as [Name, Field][];
  // The function runs on the first render only, so a later change of `initial` does not overwrite
  // what was typed.
  const [texts, setTexts] = useState(
    () => Object.fromEntries(list.map(([name, { initial = '' }]) => [name, initial])) as Record<Name, string>,
  );
  // Stays false until the first check, so that an untouched form shows no faults.
  const [isChecked, setChecked] = useState(false);
  // Blanks alone count as missing, but the text itself is passed on untrimmed.
  const isMissing = ([name, { isRequired }]: [Name, Field]) => isRequired === true && texts[name].trim() === '';
  const check = () => {
    setChecked(true);
    return !list.some(isMissing);
  };
  return (
    <SheetForm testIds={{}} title={title} save="Сохранить" check={check} onSave={() => onSave(texts)}>
      {list.map(([name, field]) => {
        // Worked out again on each render: after the first check a message goes as soon as its
        // field is filled, and returns when it is emptied.
        const fault = isChecked && isMissing([name, field]);
        return (
          <FormField
            key={name}
            testId={field.testId}
            label={field.label}
            value={texts[name]}
            onEdit={(text) => setTexts({ ...texts, [name]: text })}
            fault={fault && 'Заполните поле'}
            hint={field.hint}
            input={{ enterKeyHint: 'next' }}
          />
        );
      })}
    </SheetForm>
  );
}
