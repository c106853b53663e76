/*
 * Shows a dialog with one text field and tells its caller what was saved. The caller supplies the
 * wording, the check and the saving; the dialog trims the text, checks it and passes it on.
 */
import InfoIcon from '@mui/icons-material/InfoOutlined';
import { useState } from 'react';
import { FormField, openSheet, SavingDialog } from '@/core/ui';
import { savingSetting } from './saving-setting';
import { SettingNote } from './setting-note';

/** One text that the operator changes. Values are given and taken without blanks around them. */
export interface DeviceSetting {
  readonly title: string;
  readonly label: string;
  readonly value: string;
  /** Stands before the text and is no part of it. */
  readonly prefix?: string;
  readonly hint?: string;
  readonly note: string;
  readonly maxLength: number;
  readonly digitsOnly?: boolean;
  /** What is wrong with the value. */
  readonly fault: (value: string) => string | undefined;
  readonly save: (value: string) => Promise<unknown>;
}

/** Gives the saved value, or nothing when nothing was saved. */
export async function editDeviceSetting(setting: DeviceSetting): Promise<string | undefined> {
  // Filled from inside the dialog and read after the sheet has closed. An empty text is a value
  // that can be saved, so callers must compare the result with undefined and not test for truth.
  let saved: string | undefined;
  const save = async (value: string) => {
    // When this throws, the next line is skipped: a dialog closed after a failed attempt still
    // gives undefined.
    await setting.save(value);
    saved = value;
  };
  await openSheet(() => <DeviceSettingDialog {...setting} save={save} />);
  return saved;
}

function DeviceSettingDialog({ digitsOnly, save, ...setting }: DeviceSetting) {
  const [text, setText] = useState(setting.value);
  const [fault, setFault] = useState<string>();
  // Check and save both use this trimmed value, while the field keeps the text as typed.
  const value = text.trim();
  const check = () => {
    const found = setting.fault(value);
    setFault(found);
    return found === undefined;
  };
  return (
    <SavingDialog
      title={setting.title}
      save="Сохранить"
      saveTestId="save-device-setting"
      errorTestId="device-setting-error"
      barrier={0.72}
      check={check}
      {...savingSetting(() => save(value))}
    >
      <FormField
        testId="device-setting-input"
        autoFocus
        fullWidth
        label={setting.label}
        placeholder={setting.hint}
        value={text}
        onEdit={(typed) => {
          // An edit makes the last verdict stale, so the fault goes until the next check.
          setText(typed);
          setFault(undefined);
        }}
        digitsOnly={digitsOnly}
        fault={fault}
        before={setting.prefix && <span>{setting.prefix}</span>}
        input={{ maxLength: setting.maxLength, enterKeyHint: 'done', autoComplete: 'off' }}
        sx={{ mt: 1 }}
      />
      <SettingNote icon={<InfoIcon />} text={setting.note} />
    </SavingDialog>
  );
}
