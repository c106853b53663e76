/*
 * Shows which locations an invitation covers and, where a choice is allowed, opens a sheet to
 * change them. The chosen set belongs to the parent. The sheet works on a draft of its own and
 * gives back a new set only on confirmation, which then goes up through `onChange`. The same
 * summary is drawn either as a button or as a fixed box with a lock, depending on `canChoose`.
 */
import BusinessIcon from '@mui/icons-material/Business';
import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import LockIcon from '@mui/icons-material/Lock';
import SearchIcon from '@mui/icons-material/Search';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import Checkbox from '@mui/material/Checkbox';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { type ReactElement, useState } from 'react';
import { unawaited } from '@/core/log';
import { count, locationsWord } from '@/core/text';
import { colours, surfaces, twoLines } from '@/core/theme/app-theme';
import { FormField, hideKeyboard, openSheet, Sheet, useTextScale } from '@/core/ui';
import type { RangeLocation } from '@/features/workspace/domain';

interface InvitedLocationsProps {
  readonly locations: readonly RangeLocation[];
  readonly chosen: ReadonlySet<string>;
  /**
   * False turns the selector into a plain box with no way to open the sheet.
   */
  readonly canChoose: boolean;
  /** An administrator invites to the location where they are. */
  readonly isAdministrators: boolean;
  readonly onChange: (chosen: ReadonlySet<string>) => void;
}

/** The locations that an invitation opens. */
export function InvitedLocations({ locations, chosen, canChoose, isAdministrators, onChange }: InvitedLocationsProps) {
  // Counts only ids that are also offered, in the order of `locations`; a chosen id that is not
  // offered shows up nowhere here.
  const selected = locations.filter(({ id }) => chosen.has(id));
  const { title, subtitle } = summary(selected, locations.length);
  const colour = selected.length > 0 ? colours.lime : colours.error;
  // The icon for "all" needs at least two selected: with one location offered and chosen, the pin
  // stays, matching the title, which is then the name of that location.
  const Icon = selected.length > 1 && selected.length === locations.length ? BusinessIcon : LocationOnIcon;
  // Closing the sheet without confirming gives no set, so `onChange` is not called and the former
  // choice stands.
  const choose = async () => {
    hideKeyboard();
    const confirmed = await openSheet<ReadonlySet<string>>((close) => (
      <LocationsSheet locations={locations} chosen={chosen} onConfirm={close} />
    ));
    if (confirmed) onChange(confirmed);
  };
  // Shared by the button and the fixed box. The second line appears only where there is a choice;
  // the fixed box leaves it out of its label as well.
  const content = (
    <>
      <Icon sx={{ color: colour }} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ ...twoLines, fontWeight: 700 }}>{title}</Typography>
        {canChoose && (
          <Typography variant="body2" color="textSecondary" noWrap>
            {subtitle}
          </Typography>
        )}
      </Box>
    </>
  );
  return (
    <Box data-testid="member-invite-location" sx={{ borderRadius: 1, border: `1px solid ${colour}` }}>
      {canChoose ? (
        <ButtonBase
          data-testid="member-invite-location-selector"
          aria-label={`Точки доступа: ${title}. ${subtitle}. Открыть выбор точек`}
          onClick={() => unawaited(choose(), 'choose locations')}
          sx={row}
        >
          {content}
          <ChevronRightIcon />
        </ButtonBase>
      ) : (
        <Box data-testid="member-invite-location-fixed" role="group" aria-label={`Точки доступа: ${title}`} sx={row}>
          {content}
          {selected.length > 0 && <LockIcon fontSize="small" color="disabled" />}
        </Box>
      )}
      <Typography variant="caption" component="p" color="textSecondary" sx={{ px: 1.5, pb: 1, m: 0 }}>
        {footnote(selected.length > 0, canChoose, isAdministrators)}
      </Typography>
    </Box>
  );
}

/**
 * Also the base of `Option`, which spreads it first and then sets its own `minHeight` and right
 * padding. `as const` keeps values such as 'left' as literal types, which the style props ask for.
 */
const row = {
  display: 'flex',
  width: '100%',
  minHeight: 58,
  px: 1.5,
  py: 1,
  gap: 1.5,
  textAlign: 'left',
  alignItems: 'center',
} as const;

/**
 * Nothing selected asks for a choice, and one location shows its name with its address, or a stock
 * phrase if the address is empty. From two on it counts: 2 of 5 gives the number with its noun and
 * "Выбрано 2 из 5", while 3 of 3 gives "Все точки".
 */
function summary(selected: readonly RangeLocation[], offered: number): { title: string; subtitle: string } {
  const [first, second] = selected;
  if (!first) return { title: 'Точки не выбраны', subtitle: 'Выберите хотя бы одну точку' };
  if (!second) return { title: first.name, subtitle: first.addressLine || 'Доступ к одной точке' };
  const title = selected.length === offered ? 'Все точки' : count(selected.length, ...locationsWord);
  return { title, subtitle: `Выбрано ${selected.length} из ${offered}` };
}

/**
 * The missing choice is tested first, so its warning wins over the explanations for owners and
 * administrators.
 */
function footnote(hasChoice: boolean, canChoose: boolean, isAdministrators: boolean): string {
  if (!hasChoice) return 'Без выбранной точки приглашение отправить нельзя.';
  if (canChoose) return 'Можно выбрать несколько или все текущие точки. Рабочая точка приложения не изменится.';
  return isAdministrators
    ? 'Администратор приглашает только в текущую точку.'
    : 'Доступ будет действовать только в этой точке.';
}

interface LocationsSheetProps {
  readonly locations: readonly RangeLocation[];
  readonly chosen: ReadonlySet<string>;
  readonly onConfirm: (chosen: ReadonlySet<string>) => void;
}

/**
 * Edits a draft that the parent does not see until the confirm button passes it on; that button is
 * disabled for an empty draft, so a confirmed set has at least one location.
 */
function LocationsSheet({ locations, chosen, onConfirm }: LocationsSheetProps) {
  // Above this scale the subtitle goes, the sheet grows from 0.86 to 0.94 and the button from 50
  // to 66, to make room for larger letters.
  const isLarge = useTextScale() > 1.3;
  const [search, setSearch] = useState('');
  // Built from `locations` rather than from `chosen`, so it holds offered ids only. The
  // comparisons of lengths and the "x / y" counter rely on that.
  const [draft, setDraft] = useState(() => locations.map(({ id }) => id).filter((id) => chosen.has(id)));
  // Without the first test an empty offer would count as fully chosen, since 0 equals 0.
  const isAll = locations.length > 0 && draft.length === locations.length;
  // Blank input becomes an empty string, which every text includes, so the whole list is shown.
  const wanted = search.trim().toLowerCase();
  // A match in the name or the address is enough, whatever the case. The search narrows only what
  // is listed: ticked locations that it hides stay in the draft, and "Все точки" still acts on the
  // full offer.
  const found = locations.filter((location) =>
    [location.name, location.addressLine].some((text) => text.toLowerCase().includes(wanted)),
  );
  // Makes a new array each time, so that React sees a change. A newly ticked id goes to the end;
  // the order does not matter, as confirming turns the draft into a set.
  const flip = (id: string) => setDraft(draft.includes(id) ? draft.filter((other) => other !== id) : [...draft, id]);
  return (
    <Sheet
      testId="member-invite-locations-sheet"
      icon={<BusinessIcon color="primary" />}
      title="Доступ к точкам"
      subtitle={isLarge ? undefined : 'Выберите одну, несколько или все'}
      height={isLarge ? 0.94 : 0.86}
      barrier={0.78}
      footer={
        <Button
          data-testid="member-invite-locations-confirm"
          variant="contained"
          fullWidth
          disabled={draft.length === 0}
          onClick={() => onConfirm(new Set(draft))}
          sx={{ height: isLarge ? 66 : 50 }}
        >
          {draft.length === 0 ? 'Выберите точку' : `Готово · ${count(draft.length, ...locationsWord)}`}
        </Button>
      }
    >
      <Stack spacing={1}>
        <Option
          testId="member-invite-locations-all"
          boxTestId="member-invite-locations-all-checkbox"
          icon={<BusinessIcon />}
          title="Все точки"
          subtitle={
            draft.length > 0 && !isAll
              ? `Выбрано ${draft.length} из ${locations.length}`
              : `Все текущие активные точки · ${locations.length}`
          }
          value={isAll || (draft.length > 0 ? 'some' : false)}
          onFlip={() => setDraft(isAll ? [] : locations.map(({ id }) => id))}
        />
        {locations.length > 6 && (
          <FormField
            testId="member-invite-location-search"
            placeholder="Найти точку"
            value={search}
            onEdit={setSearch}
            before={<SearchIcon />}
            input={{ 'aria-label': 'Найти точку', enterKeyHint: 'search' }}
          />
        )}
        <Stack direction="row" sx={{ justifyContent: 'space-between' }}>
          <Typography variant="caption" color="textSecondary">
            ТОЧКИ
          </Typography>
          <Typography
            data-testid="member-invite-locations-selected-count"
            variant="caption"
            aria-live="polite"
            aria-label={`Выбрано ${draft.length} из ${locations.length}`}
          >
            {`${draft.length} / ${locations.length}`}
          </Typography>
        </Stack>
        <Stack data-testid="member-invite-locations-list" spacing={1}>
          {found.length === 0 && <Typography sx={{ textAlign: 'center', py: 3 }}>Точки не найдены</Typography>}
          {found.map(({ id, name, addressLine }) => (
            <Option
              key={id}
              testId={`member-invite-location-option-${id}`}
              icon={<LocationOnIcon />}
              title={name}
              subtitle={addressLine}
              value={draft.includes(id)}
              onFlip={() => flip(id)}
            />
          ))}
        </Stack>
      </Stack>
    </Sheet>
  );
}

interface OptionProps {
  readonly testId: string;
  readonly boxTestId?: string;
  readonly icon: ReactElement;
  readonly title: string;
  readonly subtitle: string;
  /**
   * 'some' stands for a partly chosen group and is used by the "Все точки" row. Flipping that row
   * from 'some' selects everything; flipping it again clears the draft.
   */
  readonly value: boolean | 'some';
  readonly onFlip: () => void;
}

/**
 * The outer box is a `label` around the checkbox, so a tap anywhere on the row reaches `onFlip`
 * through the checkbox, and no click handler of its own is needed.
 */
function Option({ testId, boxTestId, icon, title, subtitle, value, onFlip }: OptionProps) {
  // 'some' is a truthy string, so a partly chosen row is highlighted like a full one; only the
  // checkbox tells the two apart.
  const colour = value ? colours.lime : undefined;
  return (
    <Box
      component="label"
      data-testid={testId}
      sx={{
        ...row,
        minHeight: 64,
        pr: 0.5,
        borderRadius: 1,
        border: 1,
        borderColor: colour ?? 'divider',
        bgcolor: surfaces.faint,
        cursor: 'pointer',
      }}
    >
      <Box sx={{ display: 'flex', color: colour ?? 'text.secondary' }}>{icon}</Box>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ ...twoLines, fontWeight: 700 }}>{title}</Typography>
        {subtitle && (
          <Typography variant="body2" color="textSecondary" noWrap>
            {subtitle}
          </Typography>
        )}
      </Box>
      <Checkbox
        checked={value === true}
        indeterminate={value === 'some'}
        onChange={onFlip}
        slotProps={{ input: { 'data-testid': boxTestId } as object }}
      />
    </Box>
  );
}
