/*
 * Derives the one screen to show from the state of the application, without keeping anything
 * itself. The first condition that holds wins, from a broken configuration down to the open
 * location, so the order of the checks is the rule.
 */
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { ApplicationRuntime } from '../application-runtime';
import type { LocationGate } from '../location/current-location';
import type { LocationRuntime } from '../location/location-runtime';
import type { UserRuntime } from '../user/user-runtime';

/** What fills the window. Two screens with the same key are one and the same. */
export type PresentScreen = {
  /**
   * All splashes share one key, so a new status changes the text in place. The key of a shell
   * contains the place, so another location gives another screen.
   */
  readonly key: string;
  /** Whoever works here may keep pages open that belong to no location. */
  readonly personId?: string;
} & (
  | { readonly name: 'notConfigured'; readonly message: string }
  | { readonly name: 'splash'; readonly status: string }
  | { readonly name: 'signIn' }
  | { readonly name: 'silentStorage'; readonly guns: MultiKeloFleetController }
  | { readonly name: 'workspace'; readonly user: UserRuntime }
  | { readonly name: 'closedLocation'; readonly user: UserRuntime; readonly gate: LocationGate }
  | { readonly name: 'shell'; readonly user: UserRuntime; readonly location: LocationRuntime }
);

export function presentScreen(application: ApplicationRuntime): PresentScreen {
  const { configurationError, session, user } = application;
  if (configurationError) return { key: 'notConfigured', name: 'notConfigured', message: configurationError };
  const { guns } = application.silentStorage;
  // Comes before the session, so these guns are shown even while it is still being restored.
  if (guns) return { key: 'silentStorage', name: 'silentStorage', guns };
  if (session.state === 'restoring') return splash('Восстанавливаем сессию…');
  if (session.state === 'signedOut') return { key: 'signIn', name: 'signIn' };
  if (!user) return splash('Загружаем рабочее пространство…');
  const { place, gate, runtime } = user.location;
  if (!place) return { key: 'workspace', name: 'workspace', user };
  // A gate outranks a runtime: a closed location is shown as closed.
  if (gate) return { key: `closed ${place.key}`, name: 'closedLocation', user, gate };
  const { userId: personId } = user;
  // Carries the same person as the shell that follows, so their pages can stay open across the
  // wait.
  if (!runtime) return { ...splash('Подготавливаем оборудование…'), personId };
  return { key: `shell ${place.key}`, personId, name: 'shell', user, location: runtime };
}

function splash(status: string): PresentScreen {
  return { key: 'splash', name: 'splash', status };
}
