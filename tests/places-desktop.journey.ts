/*
 * Walks the places of all features on a desktop, in English.
 */
import { walkPlaces } from './places.ts'

walkPlaces({ device: 'desktop', locale: 'en' })
