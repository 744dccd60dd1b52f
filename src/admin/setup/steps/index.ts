/*
 * Ties each step of the wizard to the component that shows its form. The Record over SetupStep
 * makes the type check fail when a step has no component, so a new step needs its entry here too.
 */
import type { Component } from 'svelte'
import type { SetupStep } from '../records.ts'
import AdminStep from './AdminStep.svelte'
import EmailStep from './EmailStep.svelte'
import GoogleStep from './GoogleStep.svelte'
import HardwareStep from './HardwareStep.svelte'
import LibrariesStep from './LibrariesStep.svelte'
import ServicesStep from './ServicesStep.svelte'
import StorageStep from './StorageStep.svelte'
import SummaryStep from './SummaryStep.svelte'
import TmdbStep from './TmdbStep.svelte'

export const stepForms: Record<SetupStep, Component> = {
  admin: AdminStep,
  services: ServicesStep,
  libraries: LibrariesStep,
  storage: StorageStep,
  hardware: HardwareStep,
  email: EmailStep,
  google_oauth: GoogleStep,
  tmdb: TmdbStep,
  summary: SummaryStep,
}
