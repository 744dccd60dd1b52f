/*
 * Walks the places of all features on a TV, in English.
 */
import { walkPlaces } from './places.ts'

walkPlaces({ device: 'tv', locale: 'en' })
