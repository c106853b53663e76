/*
 * Draws the two tab bars of the target details, one for the main sections and one for the parts of
 * the settings. Both pass their own table of icons and labels to one generic bar, which builds a
 * tab from each entry. The selected section is held by the caller: a tap only reports the chosen
 * key, and the bar moves when the new selection comes back.
 */
import BoardIcon from '@mui/icons-material/DeveloperBoard';
import GridIcon from '@mui/icons-material/GridView';
import MotorIcon from '@mui/icons-material/PrecisionManufacturing';
import SensorsIcon from '@mui/icons-material/Sensors';
import SettingsIcon from '@mui/icons-material/Settings';
import TuneIcon from '@mui/icons-material/Tune';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import type { ReactElement } from 'react';
import { textUpTo } from '@/core/theme/app-theme';

export type TargetDetailsSection = 'control' | 'sensors' | 'settings' | 'device';
export type TargetSettingsSection = 'motor' | 'placement';

interface TabWords {
  readonly icon: ReactElement;
  readonly label: string;
}

/**
 * The record type demands an entry for each section, so a new section does not compile until it
 * has its words here. The order of the entries is the order of the tabs.
 */
const sections: Readonly<Record<TargetDetailsSection, TabWords>> = {
  control: { icon: <TuneIcon />, label: 'Управление' },
  sensors: { icon: <SensorsIcon />, label: 'Датчики' },
  settings: { icon: <SettingsIcon />, label: 'Настройки' },
  device: { icon: <BoardIcon />, label: 'Устройство' },
};

const settingsSections: Readonly<Record<TargetSettingsSection, TabWords>> = {
  motor: { icon: <MotorIcon />, label: 'Моторы и циклы' },
  placement: { icon: <GridIcon />, label: 'Адрес и размещение' },
};

interface TabBarProps<T extends string> {
  /**
   * The stem of the test ids: "target-details-tab" gives "target-details-tabs" for the bar and
   * "target-details-tab-sensors" for a single tab.
   */
  readonly testId: string;
  readonly tabs: Readonly<Record<T, TabWords>>;
  readonly selected: T;
  readonly onSelect: (section: T) => void;
}

/**
 * The type parameter ties the table, the selection and the callback to the same set of keys.
 * Object.entries and the tabs' change event both lose that type, hence the casts inside.
 */
function TabBar<T extends string>({ testId, tabs, selected, onSelect }: TabBarProps<T>) {
  return (
    <Tabs
      data-testid={`${testId}s`}
      variant="fullWidth"
      value={selected}
      onChange={(_, section: T) => onSelect(section)}
      sx={{ flex: 'none', minHeight: 56, borderBottom: 1, borderColor: 'divider' }}
    >
      {(Object.entries(tabs) as [T, TabWords][]).map(([section, { icon, label }]) => (
        <Tab
          key={section}
          data-testid={`${testId}-${section}`}
          value={section}
          icon={icon}
          label={label}
          sx={{
            minWidth: 0,
            minHeight: 56,
            px: 0.25,
            py: 0.75,
            fontSize: textUpTo(12, 1.1),
            lineHeight: 1.2,
            letterSpacing: '-0.02em',
            '& .MuiTab-icon': { mb: 0.25, fontSize: 20 },
          }}
        />
      ))}
    </Tabs>
  );
}

/**
 * What a caller may set; the test id and the table are fixed by the two components below.
 */
type SelectProps<T extends string> = Pick<TabBarProps<T>, 'selected' | 'onSelect'>;

export function TargetDetailsTabs(props: SelectProps<TargetDetailsSection>) {
  return <TabBar testId="target-details-tab" tabs={sections} {...props} />;
}

export function TargetSettingsTabs(props: SelectProps<TargetSettingsSection>) {
  return <TabBar testId="target-settings-tab" tabs={settingsSections} {...props} />;
}
